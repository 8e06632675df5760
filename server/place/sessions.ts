import type { IncomingHttpHeaders } from 'node:http'
import { TOKEN_PREFIXES } from '../../desktop/ground/token-forms.ts'
import type { Clock } from '../clock.ts'
import { digest } from '../digest.ts'
import type { Caller, Role } from '../http.ts'
import type { Random } from '../random.ts'
import type { Store } from '../workspace/store.ts'

/** Without the digits and letters that are easily taken for each other. */
const SYMBOLS = '23456789ABCDEFGHJKLMNPQRSTUVWXYZ'
const CODE_LASTS_MS = 10 * 60_000

/** Kept by the digests of their secrets: the folder alone lets nobody in. */
interface Session {
  readonly id: string
  readonly digest: string
  readonly label: string
  readonly role: Role
  /** The bot that comes in with it. */
  readonly bot?: string | undefined
  readonly createdAt: number
  readonly expiresAt?: number | undefined
}
interface Code {
  /** The code's digest. */
  readonly id: string
  readonly role: Role
  readonly bot?: string | undefined
  readonly until: number
  readonly sessionMs?: number | undefined
}

/** Who is signed in at a place, and the codes that let somebody in. */
export function createSessions({ store, clock, random }: { store: Store; clock: Clock; random: Random }) {
  const sessions = store.records<Session>('session')
  const codes = store.records<Code>('pairing')
  const isOver = ({ expiresAt }: Session) => expiresAt !== undefined && expiresAt <= clock.now()

  return {
    /** Lets a code in once. Whoever made it may be the hosted service, which draws its own. */
    allow(
      code: string,
      { role = 'owner', ...more }: { role?: Role; sessionMs?: number | undefined; bot?: string } = {},
    ) {
      for (const { id, until } of codes.all()) if (until <= clock.now()) codes.remove(id)
      codes.put({ id: digest(code), role, ...more, until: clock.now() + CODE_LASTS_MS })
      return code
    },
    /** Nothing for a code that was used, is too old or never was one. */
    redeem(code: string, label: string) {
      const found = codes.get(digest(code.trim().toUpperCase())) ?? codes.get(digest(code))
      if (!found) return undefined
      codes.remove(found.id)
      if (found.until <= clock.now()) return undefined
      const token = TOKEN_PREFIXES.session + random.secret()
      const expiresAt = found.sessionMs && clock.now() + found.sessionMs
      const session = {
        id: random.id(),
        digest: digest(token),
        label,
        role: found.role,
        bot: found.bot,
        createdAt: clock.now(),
        expiresAt,
      }
      return { token, session: sessions.put(session) as Session }
    },
    /** Nothing for one that is over. */
    get(id: string): Session | undefined {
      const session = sessions.get(id)
      return session && !isOver(session) ? session : undefined
    },
    end: sessions.remove,
    all: () => sessions.all().filter((session) => !isOver(session)),
    /** The session of a token; nothing when it is over. */
    of(token: string): Session | undefined {
      const wanted = digest(token)
      return sessions.all().find((one) => one.digest === wanted && !isOver(one))
    },
  }
}
export type Sessions = ReturnType<typeof createSessions>

export const newCode = (random: Random) =>
  Array.from({ length: 3 }, () => Array.from({ length: 4 }, () => random.pick(SYMBOLS)).join('')).join('-')

/** Cookies know no ports, so a place's own are told apart by their names. */
const cookiePrefix = (port: number) => `kiv_session_${port}_`
/** In seconds. No browser keeps one for longer. */
const LONGEST = 400 * 86_400

interface CookieNeeds {
  readonly origin: () => string
  readonly identity: () => string
}

/** One for each data folder, so that a new sign-in takes the place of the old one. */
export function sessionCookie({ origin, identity }: CookieNeeds, token: string, lasts = LONGEST) {
  const { port, protocol } = new URL(origin())
  const name = `${cookiePrefix(Number(port))}${identity().slice(0, 8)}`
  return `${name}=${token}; Path=/; HttpOnly; SameSite=Lax${protocol === 'https:' ? '; Secure' : ''}; Max-Age=${lasts}`
}

/** The page's cookie, from now on for as long as can be: at a server, nobody else may be there to let the person in again. */
export function renewedCookie(place: CookieNeeds & { readonly sessions: Sessions }, headers: IncomingHttpHeaders) {
  const token = cookiesOf(headers, cookiePrefix(Number(new URL(place.origin()).port))).find(place.sessions.of)
  return token && sessionCookie(place, token)
}

/** Who signed a request with a session. "ended" when what signs it holds no more. */
export function sessionCaller(
  sessions: Sessions,
  { headers, port, ownPage }: { headers: IncomingHttpHeaders; port: number; ownPage: boolean },
): Caller | 'ended' | undefined {
  const tokens = [
    ...(headers.authorization?.startsWith('Bearer ') ? [headers.authorization.slice(7)] : []),
    ...(ownPage ? cookiesOf(headers, cookiePrefix(port)) : []),
  ]
  if (!tokens.length) return undefined
  const session = tokens.map(sessions.of).find(Boolean)
  return session ? { role: session.role, id: session.id } : 'ended'
}

const cookiesOf = ({ cookie = '' }: IncomingHttpHeaders, prefix: string) =>
  cookie.split('; ').flatMap((one) => (one.startsWith(prefix) ? [one.slice(one.indexOf('=') + 1)] : []))
