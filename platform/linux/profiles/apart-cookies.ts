import type { Cookie } from '../../profiles.ts'
import { type NewCookie, sentTo } from './cookies.ts'
import { closeEngineCookies } from './engine-cookies.ts'
import type { LivePages } from './live-pages.ts'

type Known = Map<string, Cookie>

/** The engine keeps 180 cookies for all hosts of a domain, and drops the oldest: no server's may crowd out another's sign-in. */
const most = 20

/** The cookies of one session's pages. */
export interface Jar {
  all(): Promise<Cookie[]>
  write(url: string, cookie: NewCookie): Promise<unknown>
}

/**
 * The cookies of one origin that has storage of its own. The session that it belongs to keeps them, for requests of the
 * app's own and from launch to launch; its pages have a copy of those, and of no others. What changes on one side does on
 * the other.
 */
export function createApartCookies({
  origin,
  keeper,
  shown,
  folder,
  pages,
  log,
}: {
  origin: string
  /** What is written here is kept. */
  keeper: Jar
  /** That of its pages. */
  shown: () => Jar
  folder: string
  pages: Pick<LivePages, 'all'>
  log: (line: string) => void
}) {
  const isOwn = setFor(origin)
  /** As both sides had them last. */
  let common: Known = new Map()
  /** Counts how often the engine opened its storage: each time it begins without cookies. */
  let run = 0
  let giving: Promise<boolean> | undefined
  let levelling = Promise.resolve(true)
  let waiting = false

  /** Whatever is new on one side goes to the other; where both have something new, the pages' counts. */
  async function level(): Promise<boolean> {
    waiting = false
    const now = run
    if (!pages.all().size) return false
    const [kept, seen] = (await Promise.all([keeper.all(), shown().all()])).map(
      (cookies) => new Map(cookies.filter(isOwn).map((cookie) => [keyOf(cookie), cookie])),
    ) as [Known, Known]
    if (now !== run) return false
    const before = common
    common = new Map()
    let room = most - kept.size
    for (const key of new Set([...kept.keys(), ...seen.keys()])) {
      const [ours, theirs] = [kept.get(key), seen.get(key)]
      const isTheirs = !same(theirs, before.get(key))
      const latest = isTheirs ? theirs : ours
      if (isTheirs && !ours && room-- <= 0) continue
      if (latest) common.set(key, latest)
      if (same(ours, theirs)) continue
      const cookie = latest ?? { ...((ours ?? theirs) as Cookie), expires: 1 }
      await (isTheirs ? keeper : shown()).write(origin + cookie.path, hostOnly(cookie))
    }
    return true
  }

  /** Settles when both sides are level. */
  function settled(): Promise<boolean> {
    if (waiting) return levelling
    waiting = true
    levelling = levelling.then(level).catch((error) => {
      log(`cookies of ${origin} not shared: ${error.message}`)
      return false
    })
    return levelling
  }

  return {
    begin: () => closeEngineCookies(folder, { known: true }),
    engineStarted() {},
    /** The engine has opened its storage, for a page that waits. */
    give() {
      run += 1
      common = new Map()
      const own = settled().finally(() => {
        if (giving === own) giving = undefined
      })
      giving = own
    },
    awaited: (_url?: string) => giving,
    changed: () => void settled(),
    settled,
  }
}

/** Tells which cookies an address gets that no other host could have set. */
export function setFor(url: string) {
  const isSent = sentTo(new URL(url))
  return (cookie: Cookie) => !cookie.domain.startsWith('.') && isSent({ ...cookie, path: '/' })
}

/** Whether an address that gets these cookies may set one more, or changes one that it has. */
export const hasRoom = (own: readonly Cookie[], cookie: NewCookie) =>
  own.length < most || own.some(({ name, path }) => name === cookie.name && path === cookie.path)

export const hostOnly = ({ domain: _, port: __, ...cookie }: Cookie | NewCookie) => cookie as NewCookie

const keyOf = ({ path, name }: Cookie) => `${path}\n${name}`

const same = (one: Cookie | undefined, other: Cookie | undefined) =>
  one === other || (one !== undefined && other !== undefined && textOf(one) === textOf(other))

/** The engine rounds times. */
const textOf = ({ value, secure, httpOnly, sameSite, expires = 0 }: Cookie) =>
  JSON.stringify([value, secure, httpOnly, sameSite, Math.round(expires)])
