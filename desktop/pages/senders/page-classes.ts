import type { Hub, Sender } from '../../../platform/hub.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import {
  type Guard,
  getLocalOrigin,
  guard,
  isExactlyTrue,
  isLocalSender,
  localOnly,
  senderOrigin,
  thisComputerGuard,
} from './local-origin.ts'

type Handler = Parameters<Guard>[1]
type Origin = string | undefined

/** The app's own state, from which alone it is told who asks. */
export interface PageClassFacts<Cloud> {
  mainWindow(): AppWindow | undefined
  /** The saved place on screen; none for this computer. */
  activeOrigin(): Origin
  /** Those of all saved places. */
  savedOrigins(): readonly string[]
  /** My Cloud's, by the sign-in; none in a thin client of another computer. */
  myCloud(): Origin
  /** Another Cloud of the person's own, as the signed-in session lists it. */
  ownCloud(origin: string): Cloud | undefined
  /** The origin of the place that the home window shows, once the bots live in My Cloud. */
  homeOrigin(): Origin
  /** My Cloud's last known address, before the sign-in has said anything in this launch. */
  rememberedCloud(): Origin
  signInRestored(): boolean
  isRemoteClient(): boolean
}

/**
 * Tells the classes of page that may call the app's channels. Each is worked out anew at every call, so that a page
 * which was allowed a moment ago is refused once the window shows another place or the sign-in has ended.
 */
export function createPageClasses<Cloud>(facts: PageClassFacts<Cloud>) {
  /** The main window's own frame, at exactly this origin. Everything else in a window is somebody's guest. */
  const isMainFrameAt = ({ page, frame }: Sender, origin: Origin): boolean => {
    const window = facts.mainWindow()
    if (!origin || !window?.alive() || page !== window.page || !frame?.main) return false
    return senderOrigin({ page, frame }) === origin
  }
  const isShownAt = (from: Sender, origin: Origin) => origin === facts.activeOrigin() && isMainFrameAt(from, origin)

  /** Also a page that the window leaves, until the next place's is there: the person may change their mind meanwhile. */
  const onScreen = (from: Sender) =>
    [getLocalOrigin(), ...facts.savedOrigins()].some((origin) => isMainFrameAt(from, origin))

  const cloudPageAsking = (from: Sender): 'local' | 'cloud' | undefined => {
    if (isLocalSender(from) && onScreen(from)) return 'local'
    return isShownAt(from, facts.myCloud()) ? 'cloud' : undefined
  }

  const ownCloudPage = (from: Sender): Cloud | undefined => {
    const origin = facts.activeOrigin()
    if (!origin || origin === facts.myCloud() || !isMainFrameAt(from, origin)) return undefined
    return facts.ownCloud(origin)
  }

  const ownCloudAsking = (from: Sender) => cloudPageAsking(from) === 'cloud' || ownCloudPage(from) !== undefined
  const updaterPageAllowed = (from: Sender) => cloudPageAsking(from) !== undefined || ownCloudPage(from) !== undefined

  /** A page that loads before the sign-in is restored would otherwise miss what it may have a moment later. */
  const updaterPageOffered = (from: Sender) =>
    updaterPageAllowed(from) ||
    (!facts.isRemoteClient() && !facts.signInRestored() && isShownAt(from, facts.rememberedCloud()))

  const workspaceOnly = (handler: Handler) =>
    guard(onScreen, 'These controls are only available in the main desktop window', handler)

  const homePage = (from: Sender) => isMainFrameAt(from, facts.homeOrigin())

  return {
    /** The window's own page, from this computer: the screen that stands in for a place, and any other. */
    screenPage: (from: Sender) => isMainFrameAt(from, getLocalOrigin()),
    /** The page of the person's home. */
    homePage,
    thisComputerOnly: thisComputerGuard(ownCloudAsking),
    localOrHome: ((channel, handler) => {
      const local = localOnly(channel, handler)
      return (from, ...values) => (homePage(from) ? handler : local)(from, ...values)
    }) satisfies Guard,
    workspaceOnly,
    localWorkspaceOnly: ((channel, handler) => localOnly(channel, workspaceOnly(handler))) satisfies Guard,
    /** For this computer's page and My Cloud's. */
    cloudPageSender: ((channel, handler) =>
      guard(
        (from) => cloudPageAsking(from) !== undefined,
        `${channel} is only available in this app's window`,
        handler,
      )) satisfies Guard,
    /** For this computer's page alone. */
    computerPageSender: ((channel, handler) =>
      guard(
        (from) => cloudPageAsking(from) === 'local',
        `${channel} is only available on this computer's page`,
        handler,
      )) satisfies Guard,
    cloudPageAsking,
    ownCloudPage,
    ownCloudAsking,
    updaterPageAllowed,
    updaterPageOffered,
    activePageOrigin: (from: Sender): Origin => {
      const origin = facts.activeOrigin()
      return isMainFrameAt(from, origin) ? origin : undefined
    },
    requireMainWindowSender({ page, frame }: Sender, refusal = 'The desktop client window is unavailable') {
      const window = facts.mainWindow()
      if (!window?.alive() || page !== window.page || !frame?.main) throw new Error(refusal)
    },
  }
}
export type PageClasses = ReturnType<typeof createPageClasses>

/** What a page's bridge asks while the page waits, to know which operations to offer. Each call is checked again. */
export function answerBridgeQuestions(
  hub: Hub,
  { ownCloudAsking, updaterPageOffered }: Pick<PageClasses, 'ownCloudAsking' | 'updaterPageOffered'>,
) {
  hub.answerNow('this-computer:page', (from) => isExactlyTrue(() => ownCloudAsking(from)))
  hub.answerNow('update:offered', (from) => isExactlyTrue(() => updaterPageOffered(from)))
}
