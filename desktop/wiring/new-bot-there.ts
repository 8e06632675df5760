import type { Shell } from '../../platform/shell.ts'
import type { AppWindow } from '../../platform/windows.ts'
import type { NativeText } from '../ground/words/native-text.ts'
import type { PageClasses } from '../pages/senders/page-classes.ts'
import type { SavedPlaces } from '../places/environments/saved-places.ts'
import { createPageThere, installNewBotThere, type MadeHere } from '../places/switching/new-bot-there.ts'
import { HOME_SCREEN_PATH } from '../places/switching/shown-page.ts'
import { createWaitingClick } from '../places/switching/waiting-click.ts'
import type { Account } from './account.ts'
import type { wireMainWindow } from './main-window.ts'

/** Clicks whose work another place's page does, such as a new bot there: the window goes to it first. */
export function wireNewBotThere({
  shell,
  places,
  goTo,
  turn,
  mainWindow: { current, localOrigin },
  senders,
  account,
  newBotInPlace,
  t,
}: {
  shell: Shell
  places: SavedPlaces
  goTo: (id: string) => Promise<unknown>
  /** Counts the person's clicks on places. */
  turn: () => number
  mainWindow: ReturnType<typeof wireMainWindow>
  senders: PageClasses
  account: Account
  /** Whether this computer's page can make a bot on a saved server by itself. */
  newBotInPlace: (id: string) => Promise<MadeHere | null>
  t: NativeText
}) {
  const click = createWaitingClick({
    shown: () => (current()?.page.loading() ? undefined : current()?.page.url()),
    send: (channel, ...values) => current()?.page.send(channel, ...values),
    isWaking: (url) => url === localOrigin() + HOME_SCREEN_PATH,
  })
  const there = createPageThere({ click, open: goTo, turn })
  installNewBotThere({
    hub: shell.hub,
    guard: senders.localWorkspaceOnly,
    saved: () => places.current().environments,
    cloudOrigin: account.myCloud,
    inPlace: ({ id }) => newBotInPlace(id),
    there,
    t,
  })

  return {
    click,
    ...there,
    watch({ page }: AppWindow) {
      page.on('navigated', ({ url }) => click.navigated(url))
      page.on('stopped', click.arrived)
    },
  }
}
