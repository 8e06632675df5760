import type { Shell } from '../../platform/shell.ts'
import type { AppWindows } from '../app/launch/app-windows.ts'
import type { Launching } from '../app/launch/begin-launch.ts'
import type { LaunchState } from '../app/launch/launch-state.ts'
import { createSecondStart } from '../app/launch/second-start.ts'
import { activateExistingWindow } from '../app/launch/single-instance.ts'
import { createAppLaunches } from '../app/links/app-links.ts'
import { CLOUD_LINK, ORGANIZATION_LINK } from '../app/links/fixed-links.ts'
import { createPendingLinks } from '../app/links/pending-links.ts'
import { takeTeamLink } from '../app/links/team-link.ts'
import { createWaitingLink } from '../app/links/waiting-link.ts'
import { isHiddenStart } from '../app/native/hidden-start.ts'
import type { wireMainWindow } from './main-window.ts'

/** What a start brings along, the first as well as those that find the app running. */
export function wireLinks({
  shell: { life },
  launch,
  launching,
  mainWindow,
  showAsLeft,
  openFirst,
  appWindows,
  openCloudLink,
  openOrganizationLink,
  joinTeam,
  openSavedApp,
}: {
  shell: Shell
  launch: LaunchState
  launching: Launching
  mainWindow: Pick<ReturnType<typeof wireMainWindow>, 'current' | 'hadOne' | 'ensure' | 'sendToPage'>
  /** Takes a new window to where the person was last. */
  showAsLeft: () => unknown
  /** Takes the launch's first window to the place that was on screen last. */
  openFirst: () => Promise<unknown>
  appWindows: AppWindows
  openCloudLink: () => Promise<boolean>
  openOrganizationLink: () => Promise<boolean>
  /** A team's link was followed. */
  joinTeam: (teamId: string) => void
  /** A launcher was used. False while no app can be shown yet. */
  openSavedApp: (id: string) => boolean
}) {
  let mayOpen = false
  let wanted = false

  /** A window that can't be made yet is made as soon as it can. */
  const open = () => {
    wanted = !mayOpen
    if (!mayOpen) return undefined
    const isFirst = launching.hidden && !mainWindow.hadOne()
    const window = mainWindow.ensure()
    void (isFirst ? openFirst() : showAsLeft())
    return window
  }
  /** Brings the app forward. */
  const reveal = () => {
    const window = mainWindow.current()
    // Until the main window has something to show, the startup screen stands for it.
    if (!activateExistingWindow(window?.state().visible ? [window] : appWindows.all())) open()
  }

  const appLaunches = createAppLaunches()
  appLaunches.fromArgs(life.args)
  const links = createPendingLinks({ reveal, sendToPage: mainWindow.sendToPage })
  if (!launching.hasOrganizationLink) links.keepFrom(life.args)

  const cloudEntry = createWaitingLink({
    link: CLOUD_LINK,
    waiting: launching.hasCloudLink,
    reveal,
    open: openCloudLink,
  })
  const organizationEntry = createWaitingLink({
    link: ORGANIZATION_LINK,
    waiting: launching.hasOrganizationLink,
    reveal,
    open: openOrganizationLink,
  })

  function takeTeam(commandLine: string[]): boolean {
    const teamId = takeTeamLink(commandLine)
    if (teamId) joinTeam(teamId)
    return teamId !== undefined
  }

  const secondStart = createSecondStart({
    takers: [
      { name: 'link to the organization', take: organizationEntry.take },
      { name: 'link to Clouds', take: cloudEntry.take },
      { name: 'link to a team', take: takeTeam },
      { name: 'saved apps', take: appLaunches.fromArgs },
      { name: 'hidden start', take: isHiddenStart },
    ],
    otherwise(commandLine) {
      links.keepFrom(commandLine)
      reveal()
      links.deliver()
    },
  })
  life.on('second-start', (commandLine) => {
    // Whoever opens the app while it ends wants it back.
    if (launch.quitting) life.restart(commandLine.slice(1))
    else secondStart(commandLine)
  })

  /** Where the system hands links over one by one, the first that knows one takes it. */
  const linkTakers: readonly ((url: string) => boolean)[] = [
    (url) => takeTeam([url]),
    (url) => organizationEntry.take([url]),
    (url) => cloudEntry.take([url]),
    links.queuePackageInstall,
    appLaunches.fromUrl,
    links.queueChatLink,
  ]
  life.on('link', ({ url, take }) => {
    if (linkTakers.some((takes) => takes(url))) take()
  })

  return {
    reveal,
    open,
    deliver: links.deliver,
    openChat: links.queueChatLink,
    /** From here on, the fixed links open at once. Answers whether one did that had waited. */
    async openWaiting(): Promise<boolean> {
      const led = [await organizationEntry.ready(), await cloudEntry.ready()]
      return led.some(Boolean)
    },
    /** From here on, links and the person's wish for a window make one. */
    openWindows() {
      mayOpen = true
      appLaunches.attach(openSavedApp)
      life.on('activate', reveal)
      if (wanted) reveal()
    },
  }
}
