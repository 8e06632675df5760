import type { Launching } from '../app/launch/begin-launch.ts'
import type { PlaceOnScreen } from '../app/main-window/place-on-screen.ts'
import type { HomeWindow } from '../cloud/home-window/home-window.ts'
import type { Ground } from './ground.ts'
import { wireLinks } from './links.ts'
import { wireMainWindow } from './main-window.ts'
import { wireStartupScreen } from './startup-screen.ts'

/** What the person sees of a launch: the startup screen, the main window behind it, and the links that a start brings. */
export function wireWindow({
  launching,
  home,
  openThisComputer,
  openHome,
  showAsLeft,
  openFirst,
  unreachableCause,
  openCloudLink,
  openOrganizationLink,
  joinTeam,
  openBehindSsh,
  openSavedApp,
  isAlwaysOn,
  rail,
  wearInTalk,
  ...ground
}: Ground & {
  launching: Launching
  home: () => HomeWindow & Pick<PlaceOnScreen, 'takesFailure'>
  /** Takes the window back to this computer. */
  openThisComputer: () => void
  /** Takes it to the bots' home, as a click does. */
  openHome: () => void
  /** Takes a new window to where the person was last. */
  showAsLeft: () => unknown
  /** Takes the launch's first window to the place that was on screen last. */
  openFirst: () => Promise<unknown>
  /** What the hosted service says of a Cloud that doesn't answer. */
  unreachableCause: (origin: string) => string | undefined
  /** Answers whether the app's link to its Clouds led anywhere. */
  openCloudLink: () => Promise<boolean>
  /** Answers whether the link to signing in with an organization did. */
  openOrganizationLink: () => Promise<boolean>
  /** A team's link was followed. */
  joinTeam: (teamId: string) => void
  openBehindSsh: Parameters<typeof wireMainWindow>[0]['openBehindSsh']
  /** A launcher was used. False while no app can be shown yet. */
  openSavedApp: (id: string) => boolean
  isAlwaysOn: () => boolean
  rail: Parameters<typeof wireMainWindow>[0]['rail']
  wearInTalk: Parameters<typeof wireMainWindow>[0]['wearInTalk']
}) {
  const startupScreen = wireStartupScreen(ground)
  const mainWindow = wireMainWindow({
    ...ground,
    startupScreen: startupScreen.current,
    softwareRendering: launching.softwareRendering,
    home,
    openThisComputer,
    openHome,
    unreachableCause,
    openBehindSsh,
    isAlwaysOn,
    rail,
    wearInTalk,
  })
  const links = wireLinks({
    ...ground,
    launching,
    mainWindow,
    showAsLeft,
    openFirst,
    openCloudLink,
    openOrganizationLink,
    joinTeam,
    openSavedApp,
  })
  return { startupScreen, mainWindow, links }
}
