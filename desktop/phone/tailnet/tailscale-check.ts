import { Resolver } from 'node:dns/promises'
import { networkInterfaces } from 'node:os'
import { isNodeName, isTailnetName, plainHost, tailnetInterfaceAddresses } from '../../places/servers/tailnet.ts'
import {
  parseTailscaleProfiles,
  readTailscaleNetworkJson,
  readTailscaleStatusJson,
  type TailscalePeer,
  type TailscaleProfile,
  type TailscaleTailnetInfo,
} from './tailscale-output.ts'
import { type RunTool, runTailscale, type ToolRun, tailscaleInstall, tailscaleTools } from './tailscale-tool.ts'

/** Tailscale's own name service, on every computer that it runs on. */
const NAME_SERVICE = '100.100.100.100'
const NAME_MS = 2_000
const DENIED = /access denied|permission denied|operator|not permitted/i

/** What keeps other computers of the tailnet from finding this one by its name. */
export type TailscaleProblem =
  | 'not-installed'
  /** The macOS app is there without its command-line tool, and nothing tells this computer's name. */
  | 'no-cli'
  | 'not-running'
  | 'needs-permission'
  /** The tailnet's administrator has yet to let this computer in. */
  | 'needs-approval'
  | 'signed-out'
  | 'magicdns'
  | 'custom-name'

interface TailscaleReady {
  readonly state: 'ready'
  readonly name: string
  readonly addresses: readonly string[]
  /** The tailnet hands out certificates. */
  readonly https: boolean
  /** The tool that said so. */
  readonly cli: string | null
}
export type TailscaleCheck = TailscaleReady | { readonly state: TailscaleProblem }

interface Asking {
  readonly run?: RunTool
  readonly install?: () => ReturnType<typeof tailscaleInstall>
  readonly candidates?: readonly string[]
}

interface Naming {
  /** Also a name that isn't under Tailscale's. */
  readonly allowCustomDomain?: boolean
}

/** How Tailscale stands on this computer. Never fails, and never opens its app. */
export async function checkTailscale({
  interfaces = networkInterfaces,
  reverse = magicDnsName,
  allowCustomDomain = false,
  install = tailscaleInstall,
  ...asking
}: Asking &
  Naming & {
    interfaces?: () => Parameters<typeof tailnetInterfaceAddresses>[0]
    reverse?: (address: string | undefined) => Promise<string | undefined>
  } = {}): Promise<TailscaleCheck> {
  const installed = install()
  if (installed === 'none') return { state: 'not-installed' }
  if (installed === 'app-only') {
    const addresses = tailnetInterfaceAddresses(interfaces())
    const name = await reverse(addresses.find((address) => !address.includes(':')))
    if (name) return { state: 'ready', name, addresses, https: false, cli: null }
    return { state: addresses.length > 0 ? 'no-cli' : 'not-running' }
  }
  const said = await firstToSpeak(['status', '--json'], asking)
  if (!said) return { state: 'not-installed' }
  const status = readTailscaleStatus(said.stdout, said.stderr, { allowCustomDomain })
  return status.state === 'ready' ? { ...status, cli: said.tool } : status
}

function readTailscaleStatus(
  stdout: string,
  stderr = '',
  { allowCustomDomain = false }: Naming = {},
): Omit<TailscaleReady, 'cli'> | { readonly state: TailscaleProblem } {
  const status = readTailscaleStatusJson(stdout)
  if (!status) return { state: DENIED.test(stderr) ? 'needs-permission' : 'not-running' }
  const { state, name, addresses, https } = status
  if (state !== 'ready') return { state }
  if (name === null) return { state: 'magicdns' }
  if (!isTailnetName(name) && !(allowCustomDomain && isNodeName(name))) return { state: 'custom-name' }
  return { state, name, addresses, https }
}

/** This computer's name, by its address on the tailnet. */
export async function magicDnsName(
  address: string | undefined,
  resolver: Pick<Resolver, 'setServers' | 'reverse'> = new Resolver({ timeout: NAME_MS, tries: 1 }),
): Promise<string | undefined> {
  if (!address) return undefined
  try {
    resolver.setServers([NAME_SERVICE])
    return (await resolver.reverse(address)).map(plainHost).find(isTailnetName)
  } catch {
    return undefined
  }
}

interface TailscalePeers {
  readonly tailnet: TailscaleTailnetInfo | null
  readonly peers: readonly TailscalePeer[]
  readonly cli: string | null
}

/** The other machines of this computer's tailnet, whether or not it is connected now. */
export async function listTailscalePeers(asking: Asking = {}): Promise<TailscalePeers> {
  const said = await askInstalled(['status', '--json'], asking)
  const network = said && readTailscaleNetworkJson(said.stdout)
  if (!network) return { tailnet: null, peers: [], cli: null }
  return { tailnet: network.tailnet, peers: network.peers, cli: said.tool }
}

/** The accounts with which Tailscale is signed in on this computer. */
export async function listTailscaleProfiles(asking: Asking = {}): Promise<TailscaleProfile[]> {
  return parseTailscaleProfiles((await askInstalled(['switch', '--list'], asking))?.stdout ?? '')
}

async function askInstalled(args: readonly string[], { install = tailscaleInstall, ...asking }: Asking) {
  return install() === 'cli' ? firstToSpeak(args, asking) : undefined
}

/** The first tool that starts decides, whatever it says. Only a missing one is passed over. */
async function firstToSpeak(
  args: readonly string[],
  { run = runTailscale, candidates = tailscaleTools() }: Asking,
): Promise<(ToolRun & { readonly tool: string }) | undefined> {
  for (const tool of candidates) {
    const said = await run(tool, args)
    if (!said.missing) return { ...said, tool }
  }
  return undefined
}
