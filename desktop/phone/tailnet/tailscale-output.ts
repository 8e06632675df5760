import * as v from 'valibot'
import { cleaner, fittingItems, isRecord } from '../../ground/forms.ts'
import { isNodeName, plainHost, tailnetAddresses, tailnetSuffix } from '../../places/servers/tailnet.ts'

/** Readers of what Tailscale's command-line tool prints. None of that may reach the log: it can hold keys. */

/** Where `tailscale serve` may answer with https, the best first. */
export const DEFAULT_HTTPS_SERVE_PORTS: readonly number[] = Object.freeze([443, 8443, 10_000])

type TailscaleState = 'ready' | 'signed-out' | 'not-running' | 'needs-approval'

interface TailscaleStatusJson {
  readonly state: TailscaleState
  /** This computer's on its tailnet. */
  readonly name: string | null
  readonly addresses: readonly string[]
  /** The tailnet hands out certificates. Without them, nothing can be served with https. */
  readonly https: boolean
}

export interface TailscaleTailnetInfo {
  readonly name: string | null
  readonly magicDnsSuffix: string | null
}

export interface TailscalePeer {
  readonly id: string
  readonly hostName: string
  readonly dnsName: string | null
  readonly tailnet: string | null
  readonly addresses: readonly string[]
  readonly os: string | null
  readonly online: boolean
  readonly active: boolean
}

interface TailscaleNetworkJson extends TailscaleStatusJson {
  readonly tailnet: TailscaleTailnetInfo
  readonly peers: readonly TailscalePeer[]
}

export interface TailscaleProfile {
  readonly id: string
  readonly tailnet: string
  readonly account: string
  readonly active: boolean
}

const STATES = new Map<string, TailscaleState>([
  ['Running', 'ready'],
  ['NeedsMachineAuth', 'needs-approval'],
  ['Stopped', 'not-running'],
  ['Starting', 'not-running'],
  ['NoState', 'not-running'],
])

const text = v.fallback(v.optional(v.pipe(v.string(), v.trim()), ''), '')
const members = v.fallback(v.optional(v.custom<Readonly<Record<string, unknown>>>(isRecord), {}), {})
const node = v.object({
  ID: text,
  HostName: text,
  DNSName: v.pipe(
    text,
    v.transform((name) => (isNodeName(name) ? plainHost(name) : null)),
  ),
  TailscaleIPs: v.pipe(
    fittingItems(v.string()),
    v.transform((given) => tailnetAddresses(given)),
  ),
  CapMap: members,
  OS: text,
  Online: v.optional(v.unknown()),
  Active: v.optional(v.unknown()),
})
const status = cleaner(
  v.pipe(
    v.string(),
    v.parseJson(),
    v.custom<object>(isRecord),
    v.object({
      BackendState: text,
      Self: v.pipe(members, node),
      CertDomains: fittingItems(v.pipe(v.string(), v.nonEmpty())),
      MagicDNSSuffix: text,
      CurrentTailnet: v.pipe(members, v.object({ Name: text, MagicDNSSuffix: text })),
      Peer: members,
    }),
  ),
)
type Status = NonNullable<ReturnType<typeof status>>

export function readTailscaleStatusJson(output: string): TailscaleStatusJson | undefined {
  const told = status(output)
  return told && stateOf(told)
}

const stateOf = ({ BackendState, Self, CertDomains }: Status): TailscaleStatusJson => ({
  state: STATES.get(BackendState) ?? 'signed-out',
  name: Self.DNSName,
  addresses: Self.TailscaleIPs,
  https: CertDomains.length > 0 || Object.hasOwn(Self.CapMap, 'https'),
})

/** The same with the tailnet's other machines: those that are there first. */
export function readTailscaleNetworkJson(output: string): TailscaleNetworkJson | undefined {
  const told = status(output)
  if (!told) return undefined
  const { CurrentTailnet, MagicDNSSuffix, Self, Peer } = told
  const suffix = plainHost(CurrentTailnet.MagicDNSSuffix || MagicDNSSuffix) || tailnetSuffix(Self.DNSName ?? '') || null
  const peers = Object.entries(Peer)
    .flatMap(([key, peer]) => (isRecord(peer) ? (peerOf(key, v.parse(node, peer), suffix) ?? []) : []))
    .sort(
      (a, b) =>
        Number(b.online) - Number(a.online) ||
        Number(b.active) - Number(a.active) ||
        a.hostName.localeCompare(b.hostName),
    )
  return { ...stateOf(told), tailnet: { name: CurrentTailnet.Name || suffix, magicDnsSuffix: suffix }, peers }
}

function peerOf(key: string, peer: v.InferOutput<typeof node>, suffix: string | null): TailscalePeer | undefined {
  const { DNSName: dnsName, TailscaleIPs: addresses } = peer
  const known = dnsName?.split('.')[0] ?? addresses[0]
  if (known === undefined) return undefined
  return {
    id: peer.ID || key,
    hostName: peer.HostName || known,
    dnsName,
    tailnet: dnsName === null ? suffix : (tailnetSuffix(dnsName) ?? null),
    addresses,
    os: peer.OS.toLowerCase() || null,
    online: peer.Online === true,
    active: peer.Active === true,
  }
}

/** The accounts with which Tailscale is signed in on this computer, from its list of them. */
export function parseTailscaleProfiles(output: string): TailscaleProfile[] {
  return output.split('\n').flatMap((line) => {
    const [, id, tailnet, account] = /^\s*(\S+)\s+(\S+)\s+(.*\S)/.exec(line) ?? []
    if (!id || !tailnet || !account || /^id tailnet account$/i.test(`${id} ${tailnet} ${account}`)) return []
    const active = account.endsWith('*')
    return { id, tailnet, account: active ? account.slice(0, -1).trim() : account, active }
  })
}

const served = cleaner(
  v.pipe(v.string(), v.parseJson(), v.custom<object>(isRecord), v.object({ TCP: members, Foreground: members })),
)

/** Whether something is served on a port. Nothing where that can't be told. */
export function isServed(output: string, port: number): boolean | undefined {
  const told = served(output)
  const holds = (one: unknown) => isRecord(one) && isRecord(one.TCP) && Object.hasOwn(one.TCP, port)
  return told && [told, ...Object.values(told.Foreground)].some(holds)
}

/** What the person serves themselves is never replaced on a guess. */
const servePortTaken = (output: string, port = 443) => isServed(output, port) ?? true

export const pickAvailableServePort = (output: string, ports = DEFAULT_HTTPS_SERVE_PORTS): number | undefined =>
  ports.find((port) => Number.isInteger(port) && port > 0 && port < 65_536 && !servePortTaken(output, port))
