import type { Shell } from '../../platform/shell.ts'
import type { AppWindow } from '../../platform/windows.ts'
import type { NativeText } from '../ground/words/native-text.ts'
import type { PageClasses } from '../pages/senders/page-classes.ts'
import type { SavedPlaces } from '../places/environments/saved-places.ts'
import { createNewBotThere, installNewBotThere } from '../places/switching/new-bot-there.ts'
import { HOME_SCREEN_PATH } from '../places/switching/shown-page.ts'
import type { wireMainWindow } from './main-window.ts'

/** "New bot" for another place: the window goes there first. */
export function wireNewBotThere({
  shell,
  places,
  goTo,
  turn,
  mainWindow: { current, localOrigin },
  senders,
  t,
}: {
  shell: Shell
  places: SavedPlaces
  goTo: (id: string) => Promise<unknown>
  /** Counts the person's clicks on places. */
  turn: () => number
  mainWindow: ReturnType<typeof wireMainWindow>
  senders: PageClasses
  t: NativeText
}) {
  const there = createNewBotThere({
    open: goTo,
    shown: () => (current()?.page.loading() ? undefined : current()?.page.url()),
    send: (channel, ...values) => current()?.page.send(channel, ...values),
    waking: (url) => url === localOrigin() + HOME_SCREEN_PATH,
  })
  installNewBotThere({
    hub: shell.hub,
    guard: senders.localWorkspaceOnly,
    saved: () => places.current().environments,
    cloudOrigin: () => undefined,
    inPlace: async () => undefined,
    turn,
    there,
    t,
  })

  return {
    watch({ page }: AppWindow) {
      page.on('navigated', ({ url }) => there.navigated(url, localOrigin()))
      page.on('stopped', there.arrived)
    },
  }
}
