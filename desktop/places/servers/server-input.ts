import { type PairingCodeProblem, readPairingCode } from './pairing-code.ts'
import { DEFAULT_PORT, isPrivateHost } from './server-address.ts'
import { isTailnetHost } from './tailnet.ts'

const APP_LINK = /^marlzelk:/i
const WEB_ADDRESS = /^https?:\/\//i
const HAS_SCHEME = /^[a-z][a-z\d+.-]*:\/\//i
const PAIRING_PAGE = /^\/(?:pair\/?)?$/

export type ServerInputProblem = PairingCodeProblem | 'empty' | 'codeOnly' | 'publicHttp' | 'phoneLink' | 'notAnAddress'

type ServerInput =
  | {
      /** Origins, in the order to try them. */
      readonly candidates: readonly string[]
      readonly code: string | null
      /** In place of a code. */
      readonly credential: string | null
    }
  | {
      readonly problem: ServerInputProblem
      /** With "codeOnly": the code that stands where the address should. */
      readonly code?: string
      /** With "publicHttp". */
      readonly host?: string
    }

/** Reads an address or pairing link of a server, and the code that may have been typed apart from it. */
export function parseServerInput(addressInput: string, codeInput = ''): ServerInput {
  const given = addressInput.trim()
  if (!given) return { problem: 'empty' }
  const alone = readPairingCode(given)
  if ('code' in alone && alone.code) return { problem: 'codeOnly', code: alone.code }
  if ('problem' in alone && alone.problem !== 'notACode') return alone
  if (/[\s\\]/.test(given)) return { problem: 'notAnAddress' }

  const link = APP_LINK.test(given) ? readAppLink(given) : { address: given, secret: null }
  if (!link) return { problem: 'phoneLink' }
  const hasScheme = HAS_SCHEME.test(link.address)
  const url = URL.parse(hasScheme ? link.address : `https://${link.address}`)
  if (!url || !isServerAddress(url)) return { problem: 'notAnAddress' }

  const secret = (link.secret ?? secretOf(url))?.trim()
  const carriesSecret = link.secret !== null || url.hash !== '' || url.searchParams.has('code')
  const typed = codeInput.trim()
  if (!typed && carriesSecret && !secret) return { problem: 'notACode' }
  const pairing = readPairingCode(typed || secret || '')
  if ('problem' in pairing) return pairing
  if (url.protocol === 'http:' && !isPrivateHost(url.hostname)) return { problem: 'publicHttp', host: url.host }

  return { candidates: hasScheme ? [url.origin] : originsOf(url), ...pairing }
}

/** The app's own link to a server. Those that pair a phone with a computer name no web address. */
function readAppLink(link: string) {
  const fields = URL.parse(link)?.searchParams
  const address = fields?.get('address')
  return address && WEB_ADDRESS.test(address)
    ? { address, secret: fields?.get('code') ?? fields?.get('token') ?? null }
    : undefined
}

const isServerAddress = ({ protocol, username, password, hostname, pathname }: URL) =>
  /^https?:$/.test(protocol) && !username && !password && hostname !== '' && PAIRING_PAGE.test(pathname)

function secretOf({ hash, searchParams }: URL): string | null {
  const [, encoded] = /^#(?:.*?&)?code=([^&]*)/.exec(hash) ?? []
  if (encoded === undefined) return searchParams.get('code')
  try {
    return decodeURIComponent(encoded)
  } catch {
    return null
  }
}

/** Where a server may be whose address was typed without a scheme. */
function originsOf({ host, hostname, port }: URL): string[] {
  const origins = [`https://${host}`]
  if (isPrivateHost(hostname)) origins.push(`http://${host}`)
  if (!port && isTailnetHost(hostname)) origins.push(`http://${host}:${DEFAULT_PORT}`)
  return origins.map((origin) => new URL(origin).origin)
}
