import { createEmitter } from '../../emitter.ts'
import type { Page } from '../../pages.ts'
import type { LocalRequest, Profile, StoredKind } from '../../profiles.ts'
import type { OwnSecrets } from '../bus/secrets.ts'
import type { Engine } from '../engine/engine.ts'
import { limitsExtensions } from '../engine/forbidden.ts'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { runInOwnWorld } from '../pages/features/own-world.ts'
import { createAnswers } from './answers.ts'
import { createApartCookies, hasRoom, hostOnly, type Jar, setFor } from './apart-cookies.ts'
import type { Asker } from './asks.ts'
import { createCookies } from './cookies.ts'
import type { createDisplayCapture } from './display-capture.ts'
import { createDownloads } from './downloads.ts'
import type { createEngineFolder } from './engine-folder.ts'
import { createExtension } from './extension.ts'
import { createKeptCookies } from './kept-cookies.ts'
import { createLivePages } from './live-pages.ts'
import type { LocalAnswer } from './local-proxy.ts'
import { createPermissions } from './permissions.ts'
import { createPlainHosts } from './plain-hosts.ts'
import { type ProxyServer, readProxyServer } from './proxy-server.ts'
import type { Question } from './question.ts'
import { createSessionFetch } from './session-fetch.ts'

const storageTypes: { readonly [Kind in StoredKind]: string } = {
  cookies: 'cookies',
  'local-storage': 'local_storage',
  'indexed-db': 'indexeddb',
  'cache-storage': 'cache_storage',
  'service-workers': 'service_workers',
  files: 'file_systems',
}

/** The whole page of settings takes seconds on a busy computer. */
const settingsPage = 'chrome://settings/strings.m.js'

/**
 * Tells of cookies that scripts set; what servers set comes with their answers. While a frame goes from one site to
 * another, the engine takes a question about its cookies for one about the other's, and ends the whole page for that.
 */
const cookieChanges = /* js */ `
const listen = () => void globalThis.cookieStore?.addEventListener('change', () => tell(0))
if (self === top) listen()
else addEventListener('load', () => {
  listen()
  tell(0)
})`

/** One partition's session, put together from its parts. */
export function createProfile({
  partition,
  engine,
  folder,
  openPage,
  openSettings,
  engineAgent,
  fetch,
  openSocket,
  cleared,
  emptyPage,
  screen,
  pickSavePath,
  secrets,
  part,
  isApart,
  cookiesChanged,
  log,
}: {
  partition: string | undefined
  engine: Pick<Engine, 'root'>
  folder: ReturnType<typeof createEngineFolder>
  openPage(): EnginePage
  /** Opens a page that may show the engine's settings of this partition. */
  openSettings(): EnginePage
  engineAgent(): string
  /** By the partition's way into the network. */
  fetch: typeof globalThis.fetch
  openSocket: Profile['openSocket']
  /** Told of an origin whose data was cleared, before anything else goes there. */
  cleared(what: Parameters<Profile['clear']>[0]): Promise<void>
  /** Where each address has a document with nothing in it. */
  emptyPage: string
  screen: ReturnType<typeof createDisplayCapture>
  pickSavePath(proposed: string, page: Page | undefined): Promise<string | undefined>
  secrets: () => OwnSecrets
  /** Where it is only one origin's part of another session, which keeps its cookies. */
  part: { readonly origin: string; readonly keeper: Jar } | undefined
  /** Whether an address has storage of its own. */
  isApart(url: string): boolean
  /** Told of cookies that the app may have changed. */
  cookiesChanged(): void
  log: (line: string) => void
}) {
  const pages = createLivePages({ openPage })
  const extension = createExtension({ openPage })
  const inMemory = partition !== undefined && !partition.startsWith('persist:')
  const permissions = createPermissions({
    extension,
    inSettings: (script) => inEnginePage(settingsPage, script, openSettings),
    engine: partition === undefined && limitsExtensions() ? engine : undefined,
    inMemory,
    log,
  })
  const plainHosts = createPlainHosts({ inEnginePage, log })
  const answers = createAnswers({ pages, cookiesSet: () => maybeChanged(), heard: plainHosts.heard })
  const place = { folder: folder.path(partition), pages, log }
  const kept = part
    ? createApartCookies({ ...place, ...part, shown: () => ({ all, write }) })
    : inMemory
      ? undefined
      : createKeptCookies({ ...place, secrets })
  if (kept) answers.want()
  const { cookies, all, listAll, write, maybeChanged } = createCookies({
    pages,
    kept: kept && {
      awaited: kept.awaited,
      changed() {
        kept.changed()
        cookiesChanged()
      },
    },
    listening: answers.want,
  })
  const unfinished = `${folder.path(partition)}/Unfinished`
  const downloads = createDownloads({
    folder: unfinished,
    extension,
    sourceOf: answers.takeSource,
    pickSavePath,
    log,
  })
  const events = createEmitter<{ unanswered: string }>()
  const localRules = new Set<(request: LocalRequest) => LocalAnswer>()
  let captureRule: Parameters<Profile['setDisplayCapture']>[0] | undefined
  let started = false
  let proxy: { readonly server: ProxyServer; readonly loopback: boolean } | undefined
  let allByProxy = false
  let spellcheck: boolean | undefined

  async function runIn(url: string, script: string, open = openPage) {
    const page = open()
    try {
      await page.load(url)
      return await page.run(script)
    } finally {
      page.close()
    }
  }
  /** Runs a script where an origin's storage can be reached, without asking anybody there. */
  const runAt = (origin: string, script: string) => runIn(origin + emptyPage, script)
  /** Runs a script in one of the engine's own pages, which can do what its protocol can't. */
  async function inEnginePage(url: string, script: string, open = openPage) {
    await runIn(url, script, open)
  }

  /** For a setting of the partition's while the engine runs. */
  const setInEngine = (name: string, value: unknown) =>
    inEnginePage(settingsPage, `chrome.settingsPrivate.setPref('${name}', ${JSON.stringify(value)}, '')`)

  const profile: Profile = {
    partition,
    fetch: createSessionFetch({
      cookies: {
        list: async (url) => (await cookies.list(url)).filter(url && isApart(url) ? setFor(url) : Boolean),
      },
      async write(url, cookie) {
        if (!isApart(url)) return write(url, cookie)
        return hasRoom((await all()).filter(setFor(url)), cookie) && write(url, hostOnly(cookie))
      },
      userAgent: () => profile.userAgent(),
      changed: maybeChanged,
      fetch,
    }),
    openSocket,
    cookies,
    async clear(what) {
      const types = what.kinds?.map((kind) => storageTypes[kind]).join(',') ?? 'all'
      await pages.send('Storage.clearDataForOrigin', { origin: what.origin, storageTypes: types })
      // What the engine keeps of a site's answers by itself. That of a part goes with its folder.
      if (!part && (what.kinds?.includes('cache-storage') ?? true)) {
        const where = JSON.stringify(what.origin === '*' ? {} : { origins: [what.origin] })
        await extension(`chrome.browsingData.remove(${where}, { cache: true })`)
      }
      await cleared(what)
      maybeChanged()
      if (part) pages.rest()
    },
    readStorage: async (origin) => JSON.parse(String(await runAt(origin, 'JSON.stringify(localStorage)'))),
    async changeStorage(origin, changes) {
      const all = JSON.stringify(Object.entries(changes).map(([name, value = null]) => [name, value]))
      const change = 'value === null ? localStorage.removeItem(name) : localStorage.setItem(name, value)'
      await runAt(origin, `for (const [name, value] of ${all}) ${change}`)
    },
    async clearCache() {
      if (!started) return folder.dropCache(partition)
      await pages.send('Network.clearBrowserCache')
    },
    async clearHostCache() {
      if (started) await inEnginePage('chrome://net-internals/#dns', `void chrome.send('clearHostResolverCache')`)
    },
    async setProxy(server, bypass = '') {
      if (started && !allByProxy) throw new Error('a session that has loaded pages without a proxy cannot get one')
      proxy = server ? { server: readProxyServer(server), loopback: bypass.includes('<-loopback>') } : undefined
      allByProxy ||= proxy !== undefined
    },
    userAgent: engineAgent,
    setSpellcheck(on) {
      spellcheck = on
      if (!started) return
      setInEngine('browser.enable_spellchecking', on).catch((error) =>
        log(`spell checking not changed: ${error.message}`),
      )
    },
    spellcheck: () => spellcheck ?? folder.spellcheck(partition),
    localRequests(rule) {
      const own = (request: LocalRequest) => rule(request)
      localRules.add(own)
      return () => void localRules.delete(own)
    },
    onUnanswered: (run) => events.on('unanswered', run),
    onAnswered: answers.on,
    setPermissions: permissions.set,
    setDisplayCapture(rule) {
      captureRule = rule
    },
    onDownload(run) {
      answers.want()
      return downloads.on(run)
    },
  }

  async function capture(question: Question & { what: 'capture' }, { frame, world, gesture }: Asker) {
    const { audio, video } = question
    const answer = await captureRule?.({ frame, origin: frame.origin(), gesture: await gesture(), audio, video })
    return answer?.screen === undefined ? false : screen.begin(world, answer)
  }

  return {
    profile,
    /** Where its downloads are written. */
    unfinished,
    /** What the engine must find in the partition's settings at its first use. */
    begin() {
      started = true
      return { all: allByProxy, spellcheck, ready: async () => kept?.begin() }
    },
    /** Undefined for a partition in memory. */
    cookies: kept,
    /** As one of the origins has them that are kept apart from it. */
    jarOf: (origin: string): Jar => ({
      all: () => listAll(origin),
      async write(url, cookie) {
        await write(url, cookie)
        kept?.changed()
      },
    }),
    prepare(page: EnginePage, session: Session, kind: 'page' | 'frame') {
      answers.prepare(page, session)
      session.on('Page.frameNavigated', maybeChanged)
      if (kept) runInOwnWorld(session, 'cookies', cookieChanges, kept.changed)
      downloads.prepare(page, session, kind)
      permissions.keepPointer(page, session)
      if (kind === 'frame') return
      pages.add(page, session)
      permissions.prepare(page, session)
    },
    /** Has the engine ask this address for the session's sake, past what its pages may ask for. */
    async visit(address: string) {
      if (pages.all().size) await extension(`fetch('${address}', { mode: 'no-cors' }).then(() => true)`)
    },
    /** Has an engine that runs reach everybody as these settings say. Its next start finds them by itself. */
    async lead(wayOut: (all: boolean) => object) {
      // Pages in memory last no longer than what they are for.
      if (!started || inMemory) return
      await setInEngine('proxy', wayOut(allByProxy)).catch((error) => log(`way out not changed: ${error.message}`))
    },
    allowPlain: plainHosts.allow,
    engineStarted() {
      permissions.engineEnded()
      kept?.engineStarted()
    },
    async answer(question: Question, asker: Asker): Promise<unknown> {
      if (question.what === 'capture') return capture(question, asker)
      if (question.what === 'capture-answer') return screen.accept(asker.world, question.sdp)
      return permissions.answer(question, asker)
    },
    /** The first "no" counts; headers of all rules add up. */
    localRule(request: LocalRequest): LocalAnswer {
      let headers: Readonly<Record<string, string>> | undefined
      for (const rule of localRules) {
        const answer = rule(request)
        if (answer === 'refuse') return answer
        if (answer) headers = { ...headers, ...answer }
      }
      return headers
    },
    unanswered: (url: string) => events.emit('unanswered', url),
    through: (loopback: boolean) => (proxy && (!loopback || proxy.loopback) ? proxy.server : undefined),
  }
}
