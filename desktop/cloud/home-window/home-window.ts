import { isWithin } from '../../ground/clock.ts'
import { withoutMissing } from '../../ground/forms.ts'
import { toldError } from '../../ground/full-disk.ts'
import { reasonOf, succeeds } from '../../ground/steps.ts'
import type { HomePlaces } from '../../places/start/home-places.ts'
import type { CloudListEntry } from '../clouds/cloud-list.ts'
import { cloudSetupOf, readyCloudOrigin } from '../clouds/my-cloud.ts'
import { cloudOperationAt, createOperationOutages } from '../clouds/operation.ts'
import { createCodeWaits } from './code-waits.ts'
import { type HomeAsk, inWords, type OwnServer, routeOf, settingsIn } from './home.ts'
import { botsAreOn, type HomeView } from './home-view.ts'
import { createKnownHome, type KnownHomeNeeds } from './known-home.ts'
import { createNameWait, type NameWaitNeeds } from './name-wait.ts'
import { nameNotFound, unanswered, untrusted } from './net-errors.ts'
import { createOpening, type OpeningNeeds } from './open-place.ts'
import { createRenewal } from './renewal.ts'
import { createRightServer, type RightServerNeeds } from './right-server.ts'
import { createScreen, type ScreenNeeds } from './screen.ts'
import { createSignInCodes, nameOf } from './sign-in-codes.ts'
import { askFor, isSame, originOf, type PlaceToOpen, type Plan, planOf, type Wish, workspaceIn } from './window-plan.ts'

/** The window goes after bots that have moved away once nobody has clicked or typed in it for so long. */
const QUIET_MS = 5_000

interface Needs
  extends KnownHomeNeeds,
    Omit<OpeningNeeds, 'account' | 'waits' | 'codeFor' | 'opened' | 'saying' | 'nameMissing' | 'load'>,
    Omit<ScreenNeeds, 'window'> {
  readonly hosts: NameWaitNeeds['hosts']
  readonly places: Pick<HomePlaces, 'remembered' | 'remember' | 'drop' | 'left'>
  readonly workspaces: RightServerNeeds['workspaces']
  readonly window: RightServerNeeds['window'] & {
    /** Whether there is one. A look never makes it. */
    there(): boolean
    ensure(): void
    /** Its page's; empty until it has one. */
    address(): string
    /** When the person last clicked or typed there, by the time of day. */
    lastInput(): number
    /** As if nothing had moved; `leaving` when a place or this computer's screen has to go. */
    toComputer(leaving: boolean): Promise<unknown>
    /** Makes the place the active one and loads the address. Settles once a page of the place itself is ready. */
    toPlace(address: string, place: PlaceToOpen, signal: AbortSignal): Promise<void>
  }
}
export type HomeWindow = ReturnType<typeof createHomeWindow>

/**
 * Keeps the one main window on the person's home: My Cloud, another Cloud that they asked for, or this computer's screen
 * while that can't be shown. Three things steer it: the wish, which only a person's click, a link or the launch changes;
 * the plan, worked out from it and from what the account says; and at most one opening, which follows the plan.
 */
export function createHomeWindow(needs: Needs) {
  const { places, window, clock, t, log } = needs
  const waits = createCodeWaits(clock)
  const outages = createOperationOutages(clock)
  const home = createKnownHome({ ...needs, waits })
  const naming = createNameWait(needs)
  const rightServer = createRightServer(needs)
  const screen = createScreen({
    ...needs,
    isSignedOut: () => home.now().kind === 'signin',
    nameTries: naming.nextTry,
    waits,
    look: () => void look(),
  })
  let wish: Wish = { place: undefined }
  let opening: { readonly plan: Plan; readonly stop: AbortController; readonly done: Promise<void> } | undefined
  /** The place that the window was sent to, from the moment its page may ask who it is. */
  let shown: PlaceToOpen | undefined
  /** A place that refused its own page as signed out, or was cut off from it, and where the person was in it. */
  let refused: { readonly origin: string; readonly route: string | undefined } | undefined
  /** The place that the screen is about opens only once the person asks for it. */
  let isHeld = false
  /** The window shows a Cloud of an account that has left. */
  let mustLeave = false
  /** The folder of the workspace whose page the window shows, or showed last. */
  let pageOf: string | undefined
  /** The person took the window to a place that isn't this one's to keep. */
  let elsewhere = false
  let done: Plan | undefined
  /** The bots have moved away from under this computer's page, and the window goes after them by itself. */
  let follows = false
  let callOffFollowing = () => {}
  /** Its certificate keeps the window from the server that has the bots. */
  let isUntrusted = false

  const codeFor = createSignInCodes({ ...needs, waits })
  const renewal = createRenewal({
    ...needs,
    codeFor,
    waits,
    isShown: ({ origin }) => shown?.origin === origin,
    gone,
  })
  const openPlace = createOpening({
    ...needs,
    waits,
    codeFor,
    opened: renewal.opened,
    nameMissing: naming.missing,
    async load(address, place, signal) {
      if (follows && window.here()) {
        if (isInUse()) {
          stopOpening()
          done = undefined
        } else await window.toScreen() // What is written until then goes along.
        signal.throwIfAborted()
      }
      shown = place
      refused = undefined
      screen.rest()
      return window.toPlace(address, place, signal)
    },
    saying: screen.tell,
  })

  const operationAt = (origin: string | undefined) =>
    origin === undefined ? undefined : outages.shown(origin, cloudOperationAt(home.state(), origin))
  const plan = (wanted: Wish = wish): Plan =>
    planOf({ home: home.now(), wish: wanted, remembered: places.remembered(), state: home.state(), operationAt })

  /**
   * The person, a link or the launch wants to see a place; nothing for the one that is remembered, or the workspace that
   * was on screen.
   */
  const show = (place: HomeAsk = workspaceWish(), open?: 'phone'): Promise<void> =>
    want(withoutMissing({ place, open }) as Wish)

  function want(next: Wish): Promise<void> {
    startOver()
    wish = next
    elsewhere = false
    return settle(true)
  }

  function workspaceWish(): HomeAsk {
    return workspaceIn(wish) === undefined ? undefined : wish.place
  }

  /** Shows a workspace of this computer's own beside My Cloud. Answers whether that is the place on screen. */
  async function showWorkspace(id: string): Promise<boolean> {
    const before = { wish, elsewhere }
    const shows = show({ profile: id })
    const asked = wish
    await shows
    const now = workspaceIn(wish)
    if (now === id && done?.to === 'workspace') return true
    // The window is still where it was.
    if (wish === asked) ({ wish, elsewhere } = before)
    const why = wish === before.wish || now === undefined ? 'it did not start, or another place' : `profile ${now}`
    if (home.now().kind === 'cloud')
      log(`home: profile ${id} is not the place on screen (${why} was asked for meanwhile)`)
    return false
  }

  /** Something may have changed. Joins what is under way, and acts only on news, or to leave a screen that says why not. */
  const look = (): Promise<void> => settle(false)

  async function settle(asked: boolean): Promise<void> {
    const wanted = wish
    await home.refresh()
    // Whoever asked meanwhile settles it.
    if (wish !== wanted || (isHeld && !asked)) return
    const workspace = workspaceIn(wish)
    if (workspace !== undefined && home.now().kind !== 'cloud') {
      log(
        `home: profile ${workspace} not opened (My Cloud is ${asked ? 'not' : 'no longer'} home: ${inWords(home.now())})`,
      )
      wish = { place: undefined }
      if (asked) return
    }
    if (!asked && (elsewhere || !window.there())) {
      if (!rightServer.mustLeaveClean(home.now())) return
      if (!window.here()) return void (await needs.workspaces.leaveClean())
      // Settings that another place led to: from then on, their page would show the copy that stayed here.
      elsewhere = false
    }
    const next = plan()
    if (!asked && next.to === 'computer' && isUnverified()) return
    if (opening && isSame(opening.plan, next)) return opening.done
    if (!asked && !opening && !screen.hasReason() && isSame(done, next)) return
    follows = !asked && next.to === 'open' && window.here() && !rightServer.mustLeaveClean(home.now())
    if (follows && isInUse()) return
    stopOpening()
    await act(next)
  }

  /** What somebody writes must not end in a page that they haven't seen. Looks again once they may have paused. */
  function isInUse(): boolean {
    callOffFollowing()
    const last = window.lastInput()
    if (!isWithin(QUIET_MS, last, clock.now())) return false
    callOffFollowing = clock.after(last + QUIET_MS - clock.now(), look)
    return true
  }

  /** Whoever asked for My Cloud stays there while the service is silent or the sign-in has ended: only its word takes it away. */
  function isUnverified(): boolean {
    const state = home.state()
    return wish.place === 'cloud' && state?.account !== undefined && state.status !== 'connected'
  }

  async function act(next: Plan): Promise<void> {
    done = next
    if (next.left !== undefined) places.left(next.left)
    // What was asked for is no place of the person's any more. Should it come back, they may be busy elsewhere.
    if (isLapsed(next)) {
      wish = { place: undefined }
      if (home.state()?.status === 'connected') places.remember(undefined)
      done = plan()
    }
    if (rightServer.isThere(next, home.now())) return arrive(next)
    const stop = new AbortController()
    opening = { plan: next, stop, done: bringServer(next, stop) }
    await opening.done
  }

  function isLapsed(next: Plan): boolean {
    if (wish.place === 'cloud') return next.to === 'computer'
    const isOther = typeof wish.place === 'object' && !('profile' in wish.place)
    return isOther && !(next.to === 'open' ? next.place.id : next.to === 'screen' && next.place)
  }

  async function bringServer(next: Plan, stop: AbortController): Promise<void> {
    window.ensure()
    if (next.to === 'open') screen.tell('opening', next.place)
    if (next.to === 'server') screen.tell('opening', next.server)
    isUntrusted = false
    const isThere = await rightServer.bring(next, stop.signal)
    if (stop.signal.aborted) return
    // A late answer counts no more.
    stop.abort()
    opening = undefined
    // One that was closed meanwhile stays closed.
    if (window.there()) await arrive(next, isThere)
  }

  async function arrive(next: Plan, isThere: boolean | 'untrusted' = true): Promise<void> {
    if (next.to === 'server') {
      isUntrusted ||= isThere === 'untrusted'
      return isThere === true ? clear() : showAway(next.server)
    }
    if (next.to === 'computer') return showHere()
    if (next.to === 'workspace') {
      if (isThere) return showHere(needs.workspaces.folder())
      if (next.id === undefined) return showScreen(withoutMissing({ screen: 'signin' as const, other: next.other }))
      // The window stays where it is.
      done = undefined
      return
    }
    window.ensure()
    keep(next)
    if (next.to === 'screen') return showScreen(next.view)
    if (shown?.origin === next.place.origin && !refused && !screen.hasReason() && !next.open && window.address()) return
    const stop = new AbortController()
    opening = { plan: next, stop, done: follow(next, stop.signal) }
    await opening.done
  }

  function showAway(server: OwnServer) {
    const host = URL.parse(server.origin ?? '')?.host ?? server.name
    showScreen(botsAreOn(server, isUntrusted ? t('native.connect.certificate', { host }) : undefined))
  }

  /** This computer's page, or that of the workspace in this folder. */
  async function showHere(folder?: string): Promise<void> {
    const isOnPage = pageOf === folder && (folder === undefined || window.here())
    const leaving = !isOnPage || mustLeave || shown !== undefined || screen.hasReason()
    mustLeave = false
    pageOf = folder
    clear()
    await window.toComputer(leaving)
  }

  /** At once, so that a retry and the next launch ask for the same place. */
  function keep({ left, place }: Plan & { to: 'open' | 'screen' }) {
    if (place && 'id' in place && place.id !== undefined) {
      places.remember(place.kind === 'team' ? { team: place.id } : { cloud: place.id })
    } else if (wish.place === 'cloud' || left !== undefined) places.remember(undefined)
  }

  async function follow({ place, open }: Plan & { to: 'open' }, signal: AbortSignal): Promise<void> {
    const address = window.address()
    const back = refused?.origin === place.origin ? refused : undefined
    const route = back?.route ?? (follows ? settingsIn(address) : undefined)
    if (!follows) screen.handOver(place, address)
    try {
      await naming.lookAnew()
      const way = { open, route, refused: back && shown ? address : undefined, signal }
      const result = await openPlace(place, way)
      if (signal.aborted) return
      opening = undefined
      if (result === 'gone') return await gone(place)
      if (result !== 'loaded') return await cantShow(working(place.origin) ?? result, place)
      loaded(place.origin)
    } catch (error) {
      if (signal.aborted) return
      opening = undefined
      log(`home: ${nameOf(place)} didn't open (${reasonOf(error)})`)
      // Such as a full disk, on which no place can become the one on screen.
      await cantShow({ screen: 'offline', reason: toldError(error, t) }, place)
    }
  }

  /** The screen says why; but a place that nobody asked for gives way to the bots that are here. */
  function cantShow(why: HomeView, place: PlaceToOpen) {
    if (wish.last === undefined) return showScreen(why, place)
    log(`start: the place open last time can't open now (${why.screen}); this computer instead`)
    mustLeave = true
    return show()
  }

  /** The service says that a place isn't the person's any more. */
  async function gone({ kind, id = '', name = '' }: PlaceToOpen) {
    if (kind !== 'cloud') places.drop({ kind, id, name }, readyCloudOrigin(home.state()))
    // Whoever is on the way to another place goes on.
    if (!opening) await show('cloud')
  }

  function loaded(origin: string) {
    const { place } = wish
    // What it was to open was for that once.
    wish = { place }
    done = plan()
    outages.clear(origin)
    waits.loaded(origin)
    refused = undefined
    naming.end()
    screen.end()
  }

  function working(origin: string): HomeView | undefined {
    const operation = operationAt(origin)
    return operation && { screen: 'working', operation }
  }

  function showScreen(why: HomeView, place?: PlaceToOpen) {
    shown = undefined
    screen.show(why, place)
  }

  /** The place on screen refused its own page as signed out: it comes back to where it is, with a new session. */
  async function repair(): Promise<void> {
    if (!shown) return
    noteRefusal()
    await renewal.catchUp()
    if (!opening) done = undefined
    await look()
  }

  function noteRefusal(address = window.address()) {
    if (shown) refused ??= { origin: shown.origin, route: routeOf(address, shown.origin) }
  }

  /** The page of the place on screen didn't load. */
  function failed(code = 0, address?: string) {
    const place = shown
    if (!place || (opening && originOf(opening.plan) !== place.origin)) return
    if (unanswered(code)) noteRefusal(address)
    waits.failed(place.origin, { page: true })
    waits.failedLoad(place.origin, code)
    stopOpening()
    const why = naming.missing(place, nameNotFound(code))
    void why.then((missing) => {
      if (shown === place) void cantShow(missing ?? working(place.origin) ?? { screen: 'offline' }, place)
    })
  }

  function stopOpening() {
    opening?.stop.abort()
    opening = undefined
    screen.rest()
  }

  /** The person wants something else. */
  function startOver() {
    stopOpening()
    screen.forget()
    isHeld = false
  }

  function clear() {
    startOver()
    shown = refused = undefined
    screen.end()
  }

  return {
    show,
    look,
    refresh: home.refresh,
    /** What this computer's screen says. */
    view: screen.view,
    current: home.now,
    /** Settles once no place is on its way to the window. */
    async arrived(): Promise<void> {
      while (opening) await opening.done
    },
    /** What the window shows of the person's Clouds. */
    shown: () => shown,
    /** Where the page of the person's home comes from: that of the place shown, else My Cloud's. */
    pageOrigin: () => (shown && shown.kind !== 'cloud' && home.state()?.account ? shown.origin : home.cloudOrigin()),
    standsIn: screen.standsIn,
    /** The Cloud that the screen is about, as the account lists it. */
    listed(): CloudListEntry | undefined {
      const place = done?.to === 'screen' ? done.place : undefined
      return home.state()?.clouds?.find(({ id, primary }) => (place ? id === place.id : primary))
    },
    asking: () => wish.place === 'cloud' && home.now().kind === 'computer' && !home.now().clean && !shown,
    cloudOrigin: home.cloudOrigin,
    /** The workspace of this computer's own that the person has opened beside My Cloud. */
    workspace: () => workspaceIn(wish),
    showWorkspace,
    /** Whether the place on screen has yet to be signed in to anew. */
    isRefused: () => refused !== undefined,
    /** As `show`, for a place whose page hung until the app ended: it waits for the person, who may have other plans. */
    async holdBack(): Promise<void> {
      await home.refresh()
      const next = plan()
      if (next.to !== 'open') return show()
      window.ensure()
      isHeld = true
      showScreen({ screen: 'offline', reason: t('native.cloud.hung'), held: true }, next.place)
    },
    /** As `show`, for My Cloud that was on screen as the app ended, although the bots live here. */
    showLast: (origin: string) => want({ place: 'cloud', last: origin }),
    /** Looks again for a window that nothing else takes off this computer's screen. */
    async resume() {
      if (opening || screen.hasReason()) return
      elsewhere = false
      done = undefined
      await look()
    },
    /** Whether a place would open now, by the account's word alone; nothing while nobody is signed in. */
    opensNow(place: HomeAsk): boolean | undefined {
      if (!home.state()?.account) return undefined
      return (place !== 'cloud' || home.now().kind === 'cloud') && plan({ place }).to === 'open'
    },
    /** My Cloud, wherever home is. Fails when there is none to open. */
    async openCloud(open?: 'phone') {
      await home.refresh()
      const state = home.state()
      const there = home.now().kind !== 'computer' || cloudSetupOf(state) || readyCloudOrigin(state)
      if (!there && !['open', 'screen'].includes(plan({ place: 'cloud' }).to))
        throw new Error(t('native.cloud.notReady'))
      await show('cloud', open)
    },
    async retry({ pressed = false } = {}): Promise<HomeView> {
      if (pressed) {
        waits.pressed()
        isHeld = false
      }
      const fresh = pressed ? needs.account()?.freshen() : undefined
      fresh?.then(look, () => {})
      await succeeds(look())
      return screen.view()
    },
    /** The page of the server that has this computer's bots didn't load. Answers whether it is one of its pages. */
    serverFailed(url: string, code = 0): boolean {
      const { server } = home.now()
      if (!server?.origin || server.origin !== URL.parse(url)?.origin) return false
      elsewhere = false
      isUntrusted = untrusted(code)
      // One that is on its way there tells it itself.
      if (!opening) showAway(server)
      return true
    },
    repair,
    /** The place on screen sent its page to sign in. While it opens, its code is lost by that: the page didn't load. */
    sentAway() {
      const isLoading = opening && !refused
      noteRefusal()
      return isLoading ? failed() : repair()
    },
    /** The computer was asleep. */
    awoke: renewal.catchUp,
    failed,
    /** The window goes to a place that isn't this one's to keep. */
    cancel() {
      clear()
      mustLeave = false
      elsewhere = true
      wish = { place: undefined }
    },
    /** A click back to the place on screen. */
    stay() {
      startOver()
      elsewhere = !shown
      wish = { place: shown && askFor(shown) }
      done = plan()
    },
    stopOpening: startOver,
    /** Nothing goes on for an account that leaves, until the window is shown for whoever comes next. */
    accountLeaving() {
      elsewhere = true
      mustLeave = shown !== undefined
      clear()
      waits.clear()
      naming.end()
      done = undefined
      wish = { place: undefined }
    },
    close() {
      callOffFollowing()
      stopOpening()
      renewal.stop()
    },
  }
}
