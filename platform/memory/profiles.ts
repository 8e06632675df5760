import type { SavePick } from '../desk.ts'
import { createEmitter } from '../emitter.ts'
import { LoadError } from '../linux/pages/load-error.ts'
import { isLoopback } from '../linux/profiles/loopback.ts'
import { createSessionFetch } from '../linux/profiles/session-fetch.ts'
import type { Page } from '../pages.ts'
import type { Profile, Profiles, StoredKind } from '../profiles.ts'
import { createCookies } from './cookies.ts'
import { createDownloads } from './downloads.ts'

/** What a test may ask about one session. */
interface SessionRecord {
  /** What was cleared, in order. */
  readonly cleared: ('cache' | 'host-cache' | { readonly origin: string; readonly kinds?: readonly StoredKind[] })[]
  proxy: { readonly server: string; readonly bypass: string } | undefined
  spellcheck: boolean
}

export interface MemorySession {
  readonly profile: Profile
  readonly record: SessionRecord
  /** A request of the page's. Fails with a `LoadError` when nothing answers. */
  fetch(url: string, init: RequestInit, page: Page | undefined): Promise<Response>
  download(url: string, page?: Page): Promise<void>
  readonly rules: {
    permissions?: Parameters<Profile['setPermissions']>[0]
    displayCapture?: Parameters<Profile['setDisplayCapture']>[0]
  }
}

export function createProfiles(needs: ProfileNeeds) {
  const sessions = new Map<string | undefined, MemorySession>()
  const events = createEmitter<{ made: Profile }>()
  const session = (partition?: string) => {
    const known = sessions.get(partition)
    if (known) return known
    const made = createSession(partition, needs)
    sessions.set(partition, made)
    events.emit('made', made.profile)
    return made
  }

  const profiles: Profiles = {
    get: (partition) => session(partition).profile,
    onMade: (run) => events.on('made', run),
    keepApart() {},
    resolves: async () => true,
    isHere: () => false,
    isTaken: async () => false,
  }
  return { profiles, session, seen: { session: (partition?: string) => session(partition).record } }
}

interface ProfileNeeds {
  readonly open: (request: Request) => Promise<Response>
  readonly pickSavePath: (options: SavePick) => Promise<string | undefined>
}

function createSession(partition: string | undefined, needs: ProfileNeeds): MemorySession {
  const { cookies, ...jar } = createCookies()
  const local = new Set<{ rule: Parameters<Profile['localRequests']>[0] }>()
  const events = createEmitter<{ answered: { url: string; status: number; page: Page | undefined } }>()
  const rules: MemorySession['rules'] = {}
  const record: SessionRecord = { cleared: [], proxy: undefined, spellcheck: true }
  const downloads = createDownloads({
    open: (url, page) => fetch(url, { redirect: 'manual' }, page),
    pickSavePath: needs.pickSavePath,
  })
  const agent = 'Mozilla/5.0 (memory)'

  const profile: Profile = {
    partition,
    fetch: (url, init) => fetch(url, init).catch(asFetchFails),
    openSocket: async () => {
      throw new TypeError('nothing in memory takes a WebSocket')
    },
    cookies,
    async clear(what) {
      record.cleared.push(what)
      if (what.kinds?.includes('cookies') ?? true) jar.clear(what.origin)
    },
    readStorage: async () => ({}),
    changeStorage: async () => {},
    clearCache: async () => void record.cleared.push('cache'),
    clearHostCache: async () => void record.cleared.push('host-cache'),
    async setProxy(server, bypass = '') {
      record.proxy = server === undefined ? undefined : { server, bypass }
    },
    userAgent: () => agent,
    setSpellcheck(on) {
      record.spellcheck = on
    },
    spellcheck: () => record.spellcheck,
    localRequests(rule) {
      const entry = { rule }
      local.add(entry)
      return () => void local.delete(entry)
    },
    onUnanswered: () => () => {},
    onAnswered: (path, run) =>
      events.on('answered', (answer) => {
        const { protocol, pathname } = new URL(answer.url)
        if (protocol === 'https:' && pathname.startsWith(path)) run(answer)
      }),
    setPermissions(next) {
      rules.permissions = next
    },
    setDisplayCapture(next) {
      rules.displayCapture = next
    },
    onDownload: downloads.onDownload,
  }
  return { profile, record, rules, fetch, download: downloads.start }

  /** A fetch under this session's rules. Only pages are subject to the rule for this computer. */
  function fetch(url: string, init: RequestInit = {}, page?: Page): Promise<Response> {
    const send = createSessionFetch({
      cookies,
      write: jar.write,
      userAgent: () => agent,
      changed() {},
      fetch: (to, hop) => request(new Request(to, hop), page),
    })
    return send(url, init)
  }

  async function request(asked: Request, page: Page | undefined): Promise<Response> {
    const { url, headers } = asked
    if (page && isLoopback(new URL(url).hostname)) {
      for (const { rule } of local) {
        const added = rule({ url, headers: Object.fromEntries(headers) })
        if (added === 'refuse') throw new LoadError(url, 'net::ERR_BLOCKED_BY_CLIENT')
        for (const [name, value] of Object.entries(added ?? {})) headers.set(name, value)
      }
    }
    const response = await needs.open(asked)
    events.emit('answered', { url, status: response.status, page })
    return response
  }
}

/** Scripts and the app learn of a failed request what `fetch` tells, which is little. */
export function asFetchFails(error: unknown): never {
  if (error instanceof LoadError) throw new TypeError('fetch failed', { cause: error })
  throw error
}
