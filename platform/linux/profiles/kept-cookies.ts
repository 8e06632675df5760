import { readdirSync, readFileSync } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import type { OwnSecrets } from '../bus/secrets.ts'
import { writeWhole } from '../write-whole.ts'
import { sentTo } from './cookies.ts'
import { closeEngineCookies } from './engine-cookies.ts'
import type { LivePages } from './live-pages.ts'

type Stored = Protocol.Network.Cookie
interface KeptCookie extends Stored {
  /** When its time was first seen to be over, which the engine forgets a cookie for. In milliseconds, as all of the app's. */
  readonly overSince?: number
}

interface Kept {
  /** Readable, so that no other host's page waits for the keyring. */
  readonly hosts: readonly string[]
  readonly sealed: string
}

/** Milliseconds from a change to its place on the disk. */
const delay = 300
/** And from a try on a full disk to the next one. */
const fullDisk = 5_000
/**
 * A cookie whose time is over stays for as long: the clock may be wrong, and a sign-in that was dropped for that never comes
 * back. Pages can make many of them, so only the latest stay.
 */
const stays = { ms: 30 * 24 * 3_600_000, most: 200 }
/** The engine keeps none for more than 400 days from now, whatever its server says. */
const nearlyLongest = 399 * 24 * 3_600_000

/**
 * One partition's cookies from launch to launch, under the person's own key. The engine would write them down under a
 * key that every copy of it has, so it is made to keep them in memory alone.
 */
export function createKeptCookies({
  folder,
  pages,
  secrets,
  now = Date.now,
  log,
}: {
  /** The partition's. */
  folder: string
  pages: Pick<LivePages, 'send'>
  secrets: () => OwnSecrets
  now?: () => number
  log: (line: string) => void
}) {
  const file = join(folder, 'Kept Cookies')
  /** Begins the names of files whose key is gone for good, or comes back with another desktop. */
  const aside = `${file}.unreadable-`
  let kept: Kept | undefined
  /** No key that is there opens the file, so it is put aside before another one takes its place. */
  let unreadable = false
  /** Such files whose key came back: they go once their cookies are saved with the others. */
  let cameBack: string[] = []
  /** The cookies in the file, once they could be read. */
  let text: string | undefined
  /**
   * What the engine had at the last save. Should it end, the next one has only from here what couldn't be saved, as with a
   * locked keyring, and what lasts no longer than the app.
   */
  let last: Stored[] = []
  /** Counts engines: each begins without cookies. */
  let run = 0
  /** The engine has all that was kept. Until then, nothing may be written over it. */
  let given = false
  let giving: Promise<boolean> | undefined
  /** Something may have changed since the last save. */
  let stale = false
  let soon: NodeJS.Timeout | undefined
  let saving = Promise.resolve()
  let told = false

  const engine = {
    read: async () => (await pages.send('Network.getAllCookies')).cookies,
    write: (cookies: Stored[]) => pages.send('Network.setCookies', { cookies }),
  }

  async function give() {
    const own = run
    if (last.length) await write(missing(last, await engine.read()))
    text ??= await open()
    const old: KeptCookie[] = JSON.parse(text)
    const lasting = old.filter((cookie) => !isOver(cookie))
    if (lasting.length) await write(missing(lasting, await engine.read()).map(plain))
    given = run === own
  }

  const isOver = ({ expires }: Stored) => expires * 1000 <= now()

  /**
   * What the engine dropped since the last save, when it had `before`, for its time alone: to be kept still, or given back.
   * Where the clock was years behind, the engine's end for a cookie has passed once it is right; its own end still counts.
   */
  function over(there: Stored[], before: Stored[]) {
    const [today, old] = [now(), JSON.parse(text ?? '[]') as KeptCookie[]]
    const gone = missing(old, there)
    const [ends, had] = [byKey(old), byKey(before)]
    const wasCut = (cookie: Stored) =>
      cookie.expires * 1000 - today > nearlyLongest || had.get(keyOf(cookie))?.expires === cookie.expires
    return {
      withOwnEnd(cookie: Stored) {
        const { value, expires = 0 } = ends.get(keyOf(cookie)) ?? {}
        return value === cookie.value && expires > cookie.expires && wasCut(cookie) ? { ...cookie, expires } : cookie
      },
      back: gone
        .filter((cookie) => !isOver(cookie))
        .filter((cookie) => cookie.overSince !== undefined || isOver(had.get(keyOf(cookie)) ?? cookie))
        .map(plain),
      staying: gone
        .filter(isOver)
        .map((cookie) => ({ ...cookie, overSince: Math.min(cookie.overSince ?? today, today) }))
        .filter(({ overSince }) => today - overSince < stays.ms)
        .slice(-stays.most),
    }
  }

  async function open() {
    kept ??= read(file)
    const own = kept ? await unseal(kept) : []
    unreadable = own === undefined
    const all = own ?? []
    cameBack = []
    const names = readdirSync(folder).filter((name) => name.startsWith(basename(aside)))
    for (const name of names.sort().reverse()) {
      const path = join(folder, name)
      const others = read(path)
      // A keyring that stays locked mustn't keep back what needs none.
      const back = others && (await unseal(others).catch(() => undefined))
      if (!back) continue
      all.push(...missing(back, all))
      cameBack.push(path)
    }
    return JSON.stringify(all)
  }

  /** Nothing where another keyring has its key, or had it. */
  async function unseal({ sealed }: Kept): Promise<KeptCookie[] | undefined> {
    try {
      return JSON.parse(await secrets().decrypt(Buffer.from(sealed, 'base64')))
    } catch (error) {
      if (!['OtherKey', 'KeyringGone'].includes((error as Error).name)) throw error
    }
  }

  async function save() {
    if (!stale) return
    await giving
    const own = run
    stale = false
    let there = await engine.read()
    if (run !== own || giving) return changed()
    const before = last
    last = there.map(plain)
    if (!given) {
      // The person may have unlocked the keyring since.
      await give()
      there = await engine.read()
    }
    const { back, staying, withOwnEnd } = over(there, before)
    if (back.length) await write(back)
    // Those that are over come first: what ends next then lies behind them, and the latest stay.
    const lasting = [
      ...staying,
      ...there
        .filter(({ session }) => !session)
        .map(plain)
        .map(withOwnEnd),
      ...back,
    ]
    const next = JSON.stringify(lasting)
    if (run !== own || !given || (next === text && !cameBack.length)) return
    const hosts = [...new Set(lasting.map(({ domain }) => domain))]
    const sealed = Buffer.from(await secrets().encryptInPassing(next)).toString('base64')
    if (unreadable) {
      log('kept cookies put aside: their key is gone')
      await rename(file, `${aside}${Date.now()}`)
      unreadable = false
    }
    await writeWhole(file, JSON.stringify({ hosts, sealed } satisfies Kept)).catch((error) => {
      // The person may make room, and change nothing here any more.
      soon ??= setTimeout(settled, fullDisk).unref()
      throw error
    })
    text = next
    for (const path of cameBack.splice(0)) await rm(path, { force: true })
  }

  /** All in one go, or one by one where the engine takes offence at some. */
  async function write(cookies: Stored[]) {
    await engine.write(cookies).catch(async () => {
      const each = await Promise.allSettled(cookies.map((cookie) => engine.write([cookie])))
      if (each.every(({ status }) => status === 'rejected')) throw new Error('the engine takes no cookies')
    })
  }

  /** Settles when all cookies are on the disk, or can't be. */
  function settled() {
    clearTimeout(soon)
    soon = undefined
    saving = saving.then(save).catch((error) => {
      stale = true
      if (!told) log(`cookies not kept: ${error.message}`)
      told = true
    })
    return saving
  }

  function changed() {
    stale = true
    soon ??= setTimeout(settled, delay).unref()
  }

  return {
    /** Before the engine first opens the partition. */
    async begin() {
      try {
        kept = read(file)
      } catch (error) {
        log(`kept cookies not read: ${(error as Error).message}`)
      }
      await closeEngineCookies(folder, { known: kept !== undefined }).catch((error) =>
        log(`the engine keeps its own cookies: ${error.message}`),
      )
    },
    /** A new engine is there. */
    engineStarted() {
      run += 1
      given = false
    },
    /** It has opened the partition's first page. */
    give() {
      const own = give()
        .then(changed)
        .catch((error) => log(`kept cookies not read: ${error.message}`))
        .then(() => given)
        .finally(() => {
          if (giving === own) giving = undefined
        })
      giving = own
    },
    /** What a request to this address must wait for; without one, whoever wants all cookies. False: they stay away. */
    awaited(url?: string): Promise<boolean> | undefined {
      if (!giving || !kept || url === undefined) return giving
      const sent = sentTo(new URL(url))
      return kept.hosts.some((domain) => sent({ domain, path: '/', secure: false })) ? giving : undefined
    },
    changed,
    settled,
  }
}

/** None, or none that a disk has kept whole. Fails where they can't be had now, since others would take their place. */
function read(file: string): Kept | undefined {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch (error) {
    if (error instanceof SyntaxError || (error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

/** As it is kept, and as the engine takes it. */
function plain({ size: _, session: __, overSince: ___, ...cookie }: KeptCookie) {
  return cookie as Stored
}

function missing(cookies: KeptCookie[], there: Stored[]) {
  const keys = new Set(there.map(keyOf))
  return cookies.filter((cookie) => !keys.has(keyOf(cookie)))
}

const byKey = (cookies: Stored[]) => new Map(cookies.map((cookie) => [keyOf(cookie), cookie]))
const keyOf = ({ name, domain, sourcePort, path, partitionKey }: Stored) =>
  JSON.stringify([name, domain, sourcePort, path, partitionKey?.topLevelSite])
