import { isIP } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { createEmitter } from '../../emitter.ts'
import type { Cookie, Cookies } from '../../profiles.ts'
import type { LivePages } from './live-pages.ts'
import { isLoopback } from './loopback.ts'

type Stored = Protocol.Network.Cookie
export type NewCookie = Partial<Cookie> & Pick<Cookie, 'name' | 'value'>

/** Milliseconds between two looks: somebody may be setting thousands of cookies. */
const rest = 100

/** A partition's cookies, as the engine keeps them. */
export function createCookies({
  pages,
  kept,
  listening,
}: {
  pages: LivePages
  /** Where they outlive the app; undefined for a partition in memory. */
  kept: { awaited(url?: string): Promise<unknown> | undefined; changed(): void } | undefined
  /** Somebody wants to know of removed cookies: `maybeChanged` should be called from now on. */
  listening(): void
}) {
  const events = createEmitter<{ removed: Pick<Cookie, 'name' | 'domain'> }>()
  let known: Map<string, Cookie> | undefined
  let looking = Promise.resolve()
  let again: Promise<void> | undefined

  async function all(): Promise<Cookie[]> {
    const { cookies } = await pages.send('Network.getAllCookies')
    // A partitioned cookie belongs to one site inside another; no request of the app's own would send it.
    return cookies.filter((cookie) => !cookie.partitionKey).map(read)
  }

  /** With an address, only what is kept for that one must be there by now. */
  async function listAll(url?: string): Promise<Cookie[]> {
    let found: Cookie[]
    do {
      await kept?.awaited(url)
      found = await all()
      // That may have waited for the first page, and the cookies that were kept come only with it.
    } while (kept?.awaited(url))
    return found
  }

  /** Answers whether the engine took it. */
  async function write(url: string, { sameSite, port: _, ...cookie }: NewCookie): Promise<boolean> {
    const sourcePort = portOf(new URL(url))
    const wanted = { path: '/', ...cookie, url, sourcePort, ...(sameSite && { sameSite: sameSiteNames[sameSite] }) }
    const { success } = await pages.send('Network.setCookie', wanted)
    return success
  }

  /** Tells what is gone since the last look. Looks are one after the other with some rest, and the last sees everything. */
  function look(): Promise<void> {
    again ??= looking.then(() => {
      again = undefined
      const seen = compare().catch(() => {}) // without an engine there is nothing to see
      looking = seen.then(() => sleep(rest, undefined, { ref: false }))
      return seen
    })
    return again
  }

  async function compare() {
    const found = new Map((await all()).map((cookie) => [keyOf(cookie), cookie]))
    const before = known
    known = found
    for (const [key, cookie] of before ?? [])
      if (!found.has(key)) events.emit('removed', { name: cookie.name, domain: cookie.domain })
  }

  const cookies: Cookies = {
    list: async (url) => (url === undefined ? listAll() : (await listAll(url)).filter(sentTo(new URL(url)))),
    async set(url, cookie) {
      const taken = await write(url, cookie)
      maybeChanged()
      if (!taken) throw new Error(`the engine refused the cookie "${cookie.name}" for ${new URL(url).host}`)
    },
    async remove(url, name) {
      const sent = (await cookies.list(url)).filter((cookie) => cookie.name === name)
      await Promise.all(sent.map((cookie) => write(url, { ...cookie, expires: 1 })))
      maybeChanged()
    },
    onRemoved(run) {
      const off = events.on('removed', run)
      maybeChanged()
      listening()
      return off
    },
  }

  /** Something may have changed the cookies. */
  function maybeChanged() {
    kept?.changed()
    if (events.has('removed')) void look()
  }

  return { cookies, all, listAll, write, maybeChanged }
}

const sameSiteNames = { strict: 'Strict', lax: 'Lax', none: 'None' } as const

const keyOf = ({ domain, port, path, name }: Cookie) => [domain, port, path, name].join('\n')
const bare = (domain: string) => domain.replace(/^\./, '').toLowerCase()
export const portOf = ({ port, protocol }: URL) => Number(port || (/^(https|wss):$/.test(protocol) ? 443 : 80))

function read(stored: Stored): Cookie {
  const { name, value, domain, sourcePort, path, secure, httpOnly, sameSite, session, expires } = stored
  return {
    name,
    value,
    domain,
    ...(sourcePort > 0 && !domain.startsWith('.') && { port: sourcePort }),
    path,
    secure,
    httpOnly,
    ...(sameSite && { sameSite: sameSite.toLowerCase() as 'strict' | 'lax' | 'none' }),
    ...(!session && { expires }),
  }
}

/** Whether a request to this address carries a cookie. */
export function sentTo(url: URL) {
  const { protocol, hostname, pathname } = url
  const secure = protocol === 'https:' || protocol === 'wss:' || isLoopback(hostname)
  return ({ domain, port, path, secure: needsSecure }: Pick<Cookie, 'domain' | 'port' | 'path' | 'secure'>) =>
    (hostname === bare(domain) || (domain.startsWith('.') && hostname.endsWith(domain))) &&
    (port === undefined || port === portOf(url)) &&
    (pathname === path || pathname.startsWith(path.endsWith('/') ? path : `${path}/`)) &&
    (secure || !needsSecure)
}

/** Reads a `Set-Cookie` line of an answer from this address; undefined for one that a browser would not take. */
export function readSetCookie(line: string, { hostname, pathname, protocol }: URL, now: number): NewCookie | undefined {
  const [pair = '', ...attributes] = line.split(';')
  const equals = pair.indexOf('=')
  const name = pair.slice(0, Math.max(equals, 0)).trim()
  const given = new Map<string, string>()
  for (const attribute of attributes) {
    const [key = '', ...rest] = attribute.split('=')
    given.set(key.trim().toLowerCase(), rest.join('=').trim())
  }

  const domain = given.get('domain')?.replace(/^\./, '').toLowerCase()
  if (domain && hostname !== domain && !hostname.endsWith(`.${domain}`)) return
  const secure = given.has('secure')
  if (secure && protocol !== 'https:' && !isLoopback(hostname)) return
  if (!name && !pair.trim()) return

  const path = given.get('path')
  const sameSite = given.get('samesite')?.toLowerCase()
  const maxAge = given.get('max-age')
  const expires =
    maxAge && /^-?\d+$/.test(maxAge) ? now / 1000 + Number(maxAge) : Date.parse(given.get('expires') ?? '') / 1000
  return {
    name,
    value: pair.slice(equals + 1).trim(),
    // An address, or a name without a dot, has no hosts below it to share a cookie with.
    ...(domain?.includes('.') && !isIP(domain) && { domain: `.${domain}` }),
    path: path?.startsWith('/') ? path : pathname.slice(0, Math.max(pathname.lastIndexOf('/'), 1)),
    secure,
    httpOnly: given.has('httponly'),
    ...((sameSite === 'strict' || sameSite === 'lax' || sameSite === 'none') && { sameSite }),
    // The engine removes a cookie whose time has passed; 0 would mean "no end" to it.
    ...(Number.isFinite(expires) && { expires: Math.max(expires, 1) }),
  }
}
