import { randomUUID } from 'node:crypto'
import { dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { createEmitter } from '../../emitter.ts'
import { late } from '../../late.ts'
import { isKnown } from '../../look-up.ts'
import type { Page } from '../../pages.ts'
import type { Profile, Profiles } from '../../profiles.ts'
import type { OwnSecrets } from '../bus/secrets.ts'
import { earlierEngineGone } from '../engine/earlier-engine.ts'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import type { Feature, FeatureHost } from '../pages/feature.ts'
import { endGroup } from '../processes.ts'
import { createApart } from './apart.ts'
import { createAsks } from './asks.ts'
import { spellingLanguages } from './dictionary.ts'
import { createDisplayCapture, screenPartition } from './display-capture.ts'
import { createEngineFolder } from './engine-folder.ts'
import { extensionFlags, extensionId } from './extension.ts'
import type { ProfileFlags } from './flags.ts'
import { createKeptStorage } from './kept-storage.ts'
import { openLocalProxy } from './local-proxy.ts'
import { allButLoopback, isElsewhere, isLoopback, isOwnHost, plainAlone, type ShownPage } from './loopback.ts'
import { createMovedStorage } from './moved-storage.ts'
import { createNetworkFetch, createNetworkSockets } from './network-fetch.ts'
import { createOwnPorts, ownPortsFile } from './own-ports.ts'
import { createProfile } from './profile.ts'
import { readSystemProxy, type SystemProxy } from './system-proxy.ts'

/** The engine shows no settings in a window that keeps nothing. Those of a partition in memory show beside it. */
const settingsOf = 'own:settings-of:'
/** Milliseconds in which a new session may still come to the road without the password. */
const settling = 5000
/** For what a start has no time for. */
const startIsOver = 10_000
/** The code of such a failed load. */
const proxyUnreachable = -130
/** Milliseconds between two engines that are ended since they look for the road elsewhere. */
const lost = 60_000
/** For how many milliseconds an end waits for the disk, which may be a network's that is away. */
const patience = 2000
/** Milliseconds that a page's frames and workers may go on after it has ended. */
const dying = 1000
/** Milliseconds for which the engine goes on with what a page has it ask as the page is left. */
const lingering = 40_000

type Made = ReturnType<typeof createProfile> & {
  /** What the engine signs in as on the road to this computer, which tells whose rules count. */
  readonly user: string
}

/** What sessions need of the parts that load after them. */
interface Rest {
  /** Opens a page that nobody sees. */
  openPage(options: { readonly partition?: string }): EnginePage
  /** Asks the person where to save a file, proposing a path. */
  pickSavePath(proposed: string, page: Page | undefined): Promise<string | undefined>
  readonly secrets: OwnSecrets
  /** Asks the desktop by which proxies an address is reached, the best first. */
  proxiesFor(url: string): Promise<readonly string[]>
}

/** All sessions of the app, each a profile of the engine. */
export function createProfiles({
  engine,
  folder,
  locale,
  unlocking = 10_000,
  log,
}: {
  engine: Engine
  /** The engine's own. */
  folder: string
  /** The person's, such as "de-AT". */
  locale: string
  /** Milliseconds that a page waits for a locked keyring. */
  unlocking?: number
  log: (line: string) => void
}) {
  const rest = late<Rest>()
  const events = createEmitter<{ made: Profile }>()
  const made = new Map<string | undefined, Made>()
  const homes = new WeakMap<EnginePage, Made>()
  const byUser = new Map<string, Made>()
  const byContext = new Map<string, Made>()
  /** The engine's context of each page session. */
  const contexts = new Map<string, string>()
  /** What the engine still has of pages, by page session. What one showed that gave way to another is kept. */
  const bodies = new Map<string, { readonly home: Made; readonly page: EnginePage; left?: ShownPage }>()
  /** When a site from elsewhere was last left, by what its session signs in as. */
  const siteLeftAt = new Map<string, number>()
  /** Pages that go without cookies until the person has unlocked the keyring. */
  const signedOut = new WeakSet<EnginePage>()
  const storages = new Map<string, ReturnType<typeof createMovedStorage>>()
  const flagsOf = new Map<string | undefined, Promise<readonly string[]>>()
  const engineFolder = createEngineFolder({ folder, log })
  const keptStorage = createKeptStorage({ folder, log })
  const apart = createApart({ folder: engineFolder })
  const dictionaries = spellingLanguages({ folder, locale, log })
  const later = () => {
    const there = rest.get()
    if (!there) throw new Error('no page can be opened yet')
    return there
  }
  const inPartition = (partition: string | undefined) => () =>
    later().openPage(partition === undefined ? {} : { partition })
  const screen = createDisplayCapture({ openPage: inPartition(screenPartition) })
  let ofSystem: SystemProxy | undefined
  let signedInAt = Number.NEGATIVE_INFINITY
  let lostAt = Number.NEGATIVE_INFINITY
  /** Settles once the engine may start. */
  let engineReady: Promise<number> | undefined
  const readSystem = () =>
    readSystemProxy({
      env: process.env,
      before: ofSystem,
      lookUp: async (url) => later().proxiesFor(url),
      log,
    }).then((read) => {
      ofSystem = read
    })
  const systemRead = readSystem()
  const ownPorts = createOwnPorts({ file: ownPortsFile(dirname(folder)), log })
  const emptyPage = `/${randomUUID()}`
  const proxy = openLocalProxy({
    rule: (user, request) => byUser.get(user)?.localRule(request),
    pages(user) {
      const ofUser = [...bodies.values()].filter(({ home }) => home.user === user)
      const lingers = performance.now() - (siteLeftAt.get(user) ?? Number.NEGATIVE_INFINITY) < lingering
      return ofUser.map(({ page, left }) => {
        const { url, hasSite } = left ?? shownIn(page)
        return { url, hasSite: hasSite || lingers }
      })
    },
    ownPorts,
    through,
    unanswered: (user, url) => byUser.get(user)?.unanswered(url),
    refused: signInAgain,
  })
  function through(user: string, host: string) {
    const loopback = isLoopback(host)
    return byUser.get(user)?.through(loopback) ?? (loopback ? undefined : ofSystem?.(host))
  }
  let road: Awaited<typeof proxy> | undefined
  proxy.then(
    (opened) => {
      road = opened
      engine.hold(opened.descriptor)
    },
    (error) => log(`no road to this computer for pages: ${error.message}`),
  )

  engine.onUp((root) => {
    // Not before: the first work with files in the background takes 15 ms to begin with.
    void engineFolder.sweep()
    setTimeout(writeThrough, startIsOver, true).unref()
    contexts.clear()
    bodies.clear()
    byContext.clear()
    for (const { engineStarted } of made.values()) engineStarted()
    // Heard before anybody else does, so that a page's context is known when the page is readied.
    root.onAny((method, params) => {
      const { sessionId, targetInfo } = params as Protocol.Target.AttachedToTargetEvent
      if (method === 'Target.detachedFromTarget') {
        contexts.delete(sessionId)
        setTimeout(() => bodies.delete(sessionId), dying).unref()
      }
      if (method !== 'Target.attachedToTarget') return
      if (targetInfo.browserContextId) contexts.set(sessionId, targetInfo.browserContextId)
    })
  })

  // On its way out an engine writes its settings over ours, also one that an earlier launch left behind.
  engine.onDown(() => {
    flagsOf.clear()
    engineReady = undefined
  })

  function get(partition: string | undefined): Made {
    const known = made.get(partition)
    if (known) return known
    const origin = apart.originOf(partition)
    const keeper = origin === undefined ? undefined : get(undefined).jarOf(origin)
    const user = `session-${made.size}`
    const network = { way: systemRead.then(() => (host: string) => through(user, host)), ownPorts, log }
    const parts = createProfile({
      partition,
      engine,
      folder: engineFolder,
      openPage: inPartition(partition),
      openSettings: inPartition(
        partition && !partition.startsWith('persist:') ? `${settingsOf}${partition}` : partition,
      ),
      engineAgent: () => agentOf(engine.version()),
      fetch: createNetworkFetch(network),
      openSocket: createNetworkSockets(network),
      async cleared({ origin, kinds }) {
        if (kinds?.includes('local-storage') ?? true) keptStorage.forget(engineFolder.path(partition))
        if (origin !== '*') await ownPorts.forget(origin)
      },
      emptyPage,
      screen,
      pickSavePath: async (path, page) => rest.get()?.pickSavePath(path, page),
      secrets: () => later().secrets,
      part: origin !== undefined && keeper ? { origin, keeper } : undefined,
      isApart: (url) => partition === undefined && apart.has(url),
      cookiesChanged: partition === undefined ? apart.cookiesChanged : () => {},
      log,
    })
    if (origin !== undefined) apart.add(origin, parts)
    const fresh = { ...parts, user, ...(partition === undefined && { profile: apart.lead(parts.profile) }) }
    made.set(partition, fresh)
    byUser.set(user, fresh)
    if (partition !== screenPartition && !partition?.startsWith(settingsOf)) events.emit('made', fresh.profile)
    return fresh
  }
  const roadAddress = () => `http://127.0.0.1:${road?.port}`

  const flags: ProfileFlags = (partition) => {
    if (partition?.startsWith(settingsOf))
      return flags(partition.slice(settingsOf.length)).then((own) => own.filter((flag) => flag !== '--incognito'))
    engineFolder.keep(partition)
    const ready = flagsOf.get(partition) ?? prepareFolder(partition)
    flagsOf.set(partition, ready)
    ready.catch(() => flagsOf.delete(partition))
    return ready
  }

  /** Answers the port of the road to this computer. */
  async function readyEngine() {
    const [{ port }] = await Promise.all([proxy, earlierEngineGone(folder)])
    // It would ask the person for a name and a password over any page whose server wants them, and send those along.
    engineFolder.settleAll({ auth: { schemes: '', http_auth_allowed_for_origins: [`http://127.0.0.1:${port}`] } })
    engineFolder.countInMemory()
    return port
  }

  /** How the engine reaches everybody. */
  function wayOut(partition: string | undefined, { all, port }: { all: boolean; port: number | undefined }) {
    const origin = apart.originOf(partition)
    const isHere = origin !== undefined && isOwnHost(new URL(origin).hostname)
    return {
      mode: 'fixed_servers',
      server: `http://127.0.0.1:${port}`,
      // The engine knows one proxy at most, so the system's is reached by way of ours. Whom that isn't for, it reaches
      // itself: only then does it keep pages from elsewhere out of the person's own network.
      bypass_list: all
        ? '<-loopback>'
        : ofSystem
          ? ['<-loopback>', ...(isHere ? [] : ofSystem.exempt)].join(';')
          : isHere
            ? plainAlone
            : allButLoopback,
    }
  }

  async function prepareFolder(partition: string | undefined) {
    const { all, spellcheck, ready } = get(partition).begin()
    engineReady ??= readyEngine().catch((error) => {
      engineReady = undefined
      throw error
    })
    const [port] = await Promise.all([engineReady, systemRead])
    engineFolder.forgetAddresses(partition)
    if (!partition || partition.startsWith('persist:')) keptStorage.begin(engineFolder.path(partition))
    engineFolder.lockStored(partition)
    await ready()
    engineFolder.settle(partition, {
      proxy: wayOut(partition, { all, port }),
      // The engine has no say of ours in who captures the screen: see `createDisplayCapture`.
      hardware: { screen_capture_enabled: partition === screenPartition },
      // There it saves what a page brings whose session has just ended.
      download: { prompt_for_download: false, default_directory: get(partition).unfinished },
      // It would show its own box about each file, over the window's page.
      download_bubble: { partial_view_enabled: false },
      // Where a page doesn't load, it would ask its maker whether the person is online, past their own name service.
      alternate_error_pages: { enabled: false },
      credentials_enable_service: false,
      // It would write down what is typed into any field, keys too, and offer that in other sites' fields.
      autofill: { profile_enabled: false, credit_card_enabled: false },
      history: { saving_disabled: true },
      profile: {
        // Not every maker's engine keeps frames from setting cookies. Those reach a whole domain, and with so many of them
        // a Cloud there, or a server, lets the person in no more.
        cookie_controls_mode: 1,
        // It would ask its maker about each name and password that the person signs in with.
        password_manager_leak_detection: false,
        // It would wake a site's worker after its page is gone.
        default_content_setting_values: { background_sync: 2 },
      },
      spellcheck: { dictionaries },
      translate: { enabled: false },
      // A document that a page had fetched ahead would be shown without a request, and so past every guard.
      net: { network_prediction_options: 2 },
      // Partitions in memory are windows of this kind. What an earlier launch allowed sites is forgotten.
      extensions: { settings: { [extensionId]: { incognito: true, content_settings: [] } } },
      ...(spellcheck !== undefined && { browser: { enable_spellchecking: spellcheck } }),
      // Pages behind a proxy of their own are a program's: they open no dialog on the desktop, and no peer connection of
      // theirs goes around it.
      ...(all && { printing: { enabled: false }, webrtc: { ip_handling_policy: 'disable_non_proxied_udp' } }),
    })
    return [...engineFolder.flags(partition), ...extensionFlags(folder), ...engineFlags]
  }

  /** What a document must wait for that is still to follow its pages from one partition to another. */
  function stored(page: EnginePage, url: string): Promise<unknown> | undefined {
    const { origin, protocol } = new URL(url)
    // A frame in another one's page has nothing to do with it.
    if (!protocol.startsWith('http') || page.partition() !== apart.partitionFor(undefined, url)) return undefined
    const partition = apart.partitionOf(origin)
    const follow =
      storages.get(origin) ??
      createMovedStorage({
        ...{ origin, emptyPage, folder: engineFolder.path(partition), log },
        ...{ shared: inPartition(undefined), apart: inPartition(partition) },
      })
    storages.set(origin, follow)
    return follow(apart.has(url))
  }

  const asks = createAsks({ answer: (question, asker) => homeOf(asker.page).answer(question, asker), log })

  /** A page that another one opened lives in that one's session, whatever its own options say. */
  function homeOf(page: EnginePage): Made {
    return homes.get(page) ?? get(page.partition())
  }

  /**
   * The engine answers the road's question for a password while it loads a document, but not for a WebSocket or a
   * script's request. It also forgets the password when its network process ends, and tells nobody but the road.
   */
  function signInAgain() {
    if (performance.now() - signedInAt < settling) return
    signedInAt = performance.now()
    for (const { visit } of made.values())
      visit(`${roadAddress()}/`).catch((error) => log(`session not signed in again: ${error.message}`))
  }

  /** Another engine has written over the settings that this one has read. A new one gets them anew, and loads the pages. */
  function findRoadAgain() {
    if (performance.now() - lostAt < lost) return
    lostAt = performance.now()
    log('the engine looks for this computer elsewhere: it starts anew')
    // Asked to close, it would end the pages for good.
    endGroup(engine.pid())
  }

  const profiles: Profiles = {
    get: (partition) => get(partition).profile,
    onMade: (run) => events.on('made', run),
    keepApart: apart.keep,
    resolves: isKnown,
    isHere: isOwnHost,
    isTaken: ownPorts.isTakenAt,
  }

  return {
    ...profiles,
    flags,
    partitionFor: apart.partitionFor,
    complete: rest.set,
    /** The person has set another proxy for their desktop, or none any more, as a laptop does that goes from work to home. */
    async followSystemProxy() {
      await readSystem()
      const port = road?.port
      await Promise.all(Array.from(made, ([name, { lead }]) => lead((all) => wayOut(name, { all, port }))))
    },
    /** Settles once a first page could be opened: the road must be there before the engine. */
    opened: () => Promise.allSettled([proxy, systemRead]),
    /** The part of each page that ties it to its session. */
    feature({ page, events }: FeatureHost): Feature {
      events.on('failed', ({ code }) => {
        if (code === proxyUnreachable) findRoadAgain()
      })
      return {
        operations: {},
        prepare(session: Session, kind) {
          const context = kind === 'page' ? contexts.get(session.id) : undefined
          const home = byContext.get(context ?? '') ?? (kind === 'page' ? get(page.partition()) : homeOf(page))
          homes.set(page, home)
          noteLeaving(session, home.user)
          if (kind === 'page') {
            for (const before of bodies.values()) if (before.page === page) before.left ??= shownIn(page)
            bodies.set(session.id, { home, page })
          }
          if (context && !byContext.has(context)) {
            // It has another context each time that its first page opens again.
            for (const [earlier, of] of byContext) if (of === home) byContext.delete(earlier)
            byContext.set(context, home)
            home.cookies?.give()
          }
          home.prepare(page, session, kind)
          if (home !== made.get(screenPartition)) asks(page, session)
        },
      }
    },
    /**
     * What a page's request for a document must wait for: what is still being read of its storage. Where the person takes
     * their time to unlock the keyring, the page shows without cookies for now.
     */
    awaited(page: EnginePage, url: string): Promise<unknown> | undefined {
      const home = homeOf(page)
      const storage = stored(page, url)
      const cookies = home.cookies?.awaited(url)
      // Its server may lead it on to a page for signing in, where nobody gets any further by a mere reload.
      const isWanted = page.isAsked(url)
      // Once it has gone on to where nobody was signed in, it lacks nothing.
      if (!cookies && isWanted) signedOut.delete(page)
      if (!cookies || signedOut.has(page)) return storage
      const { promise, resolve } = Promise.withResolvers<void>()
      const limit = setTimeout(() => {
        signedOut.add(page)
        resolve()
        cookies.then((came) => {
          if (!signedOut.delete(page) || !came || !page.alive()) return
          if (isWanted && URL.parse(page.url())?.origin === new URL(url).origin) page.load(url)
          else page.reload()
        })
      }, unlocking).unref()
      cookies.then(() => {
        clearTimeout(limit)
        resolve()
      })
      return Promise.all([promise, storage])
    },
    allowPlain: (page: EnginePage, host: string) => homeOf(page).allowPlain(host),
    /** Settles when all cookies are on the disk, at the latest after a moment: an engine may hang. */
    settled: () =>
      Promise.race([
        Promise.all([...made.values()].map(({ cookies }) => cookies?.settled())),
        sleep(patience, undefined, { ref: false }),
      ]),
    emptyPage,
    /** What page requests must be paused for the engine's sign-in to the road to this computer. */
    signInPattern: (): Protocol.Fetch.RequestPattern => ({ urlPattern: `${roadAddress()}/*` }),
    /** Answers a page's `Fetch.authRequired`; undefined when the question isn't about us. */
    proxySignIn(
      page: EnginePage,
      { source, origin }: Protocol.Fetch.AuthChallenge,
    ): Protocol.Fetch.AuthChallengeResponse | undefined {
      if (!road || source !== 'Proxy' || origin !== roadAddress()) return
      const { user } = homeOf(page)
      return { response: 'ProvideCredentials', username: user, password: road.passwordOf(user) }
    },
    /** Once the engine has ended. */
    async close() {
      proxy.then(({ close }) => close())
      engineFolder.forgetNotes()
      await Promise.race([writeThrough(false), sleep(patience, undefined, { ref: false })])
    },
  }

  function noteLeaving(session: Session, user: string) {
    let hasSite = false
    const left = () => {
      if (hasSite) siteLeftAt.set(user, performance.now())
    }
    session.on('Page.frameNavigated', ({ frame: { parentId, url } }) => {
      left()
      hasSite = isElsewhere(url) || (hasSite && parentId !== undefined)
    })
    session.onEnd(left)
  }

  function writeThrough(on: boolean) {
    return engineFolder.writeThrough(on).catch((error) => log(`letters on the disk: ${error.message}`))
  }
}

const engineFlags = [
  // Whatever the app wasn't asked about first is refused without a word.
  '--deny-permission-prompts',
  // Only the app's own capturing page gets as far as a choice of screen.
  '--auto-select-screen-capture-source',
  // Its picture reaches other pages also while the computer is offline.
  '--allow-loopback-in-peer-connection',
]

const shownIn = (page: EnginePage): ShownPage => ({ url: page.main.url(), hasSite: page.hasSite() })

/** What the engine calls itself when nobody gave it another name. */
function agentOf(version: string) {
  return `Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${version.split('.')[0] || '156'}.0.0.0 Safari/537.36`
}
