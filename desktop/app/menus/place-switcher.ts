import type { Desk, MenuItem } from '../../../platform/desk.ts'
import type { Hub, Sender } from '../../../platform/hub.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { isLocalSender } from '../../pages/senders/local-origin.ts'
import type { PageClasses } from '../../pages/senders/page-classes.ts'
import type { CloudMenu } from './cloud-menu.ts'
import type { CloudOffers } from './cloud-offers.ts'
import type { RunMenuAction } from './menu-action.ts'
import { type PlaceActions, placeItemActions } from './place-actions.ts'

/** What the saved places make the switcher's rows from, beside themselves. */
export interface SwitcherOptions extends ReturnType<typeof placeItemActions>, ReturnType<CloudMenu> {
  readonly localPlace: boolean
  /** This computer's own workspaces. */
  readonly locals: readonly { readonly id: string; readonly label: string; readonly shown: boolean }[]
  readonly onLocal: (id: string) => void
  /** Missing where no workspace can be made now. */
  readonly onNewLocal: (() => void) | undefined
}

/** The menu of places that a page opens at its own control. One at a time, made from the app's own state alone. */
export function installPlaceSwitcher({
  hub,
  desk,
  workspaceOnly,
  mainWindow,
  platform,
  places,
  workspaces,
  homeAlone,
  cloudOffers,
  cloudMenu,
  run,
  t,
}: {
  hub: Pick<Hub, 'answer'>
  desk: Pick<Desk, 'popUpMenu'>
  workspaceOnly: PageClasses['workspaceOnly']
  mainWindow: () => AppWindow | undefined
  platform: NodeJS.Platform
  places: PlaceActions & {
    hasThisComputer(): boolean
    switcherRows(options: SwitcherOptions): Promise<readonly MenuItem[]>
  }
  workspaces: {
    offered(): readonly { readonly id: string; readonly name?: string; readonly active?: boolean }[]
    open(id: string): Promise<boolean>
    canMake(): boolean
  }
  /** My Cloud is home, and there is nowhere else to go. */
  homeAlone: () => boolean
  cloudOffers: Pick<CloudOffers, 'ready'>
  cloudMenu: CloudMenu
  run: RunMenuAction
  t: NativeText
}) {
  let open = false

  async function popUp(from: Sender, source: unknown) {
    if (open || homeAlone()) return
    open = true
    try {
      await cloudOffers.ready()
      const rows = await places.switcherRows(options(from, source))
      const window = mainWindow()
      if (window) await desk.popUpMenu(rows, window)
    } finally {
      open = false
    }
  }

  const options = (from: Sender, source: unknown): SwitcherOptions => ({
    ...placeItemActions(places, run),
    ...cloudMenu(source === 'howto' ? 'app_howto' : 'app_menu'),
    localPlace: places.hasThisComputer(),
    locals: workspaces.offered().map(({ id, name, active = false }) => ({
      id,
      label: name || t(platform === 'darwin' ? 'rail.thisMac' : 'rail.thisPc'),
      shown: active,
    })),
    onLocal: (id) =>
      void run(async () => {
        if (!(await workspaces.open(id))) throw new Error(t('native.places.profileFailed'))
      }),
    // The page asks for the new workspace's name.
    onNewLocal:
      workspaces.canMake() && isLocalSender(from)
        ? () => void (from.page.alive() && from.page.send('workspaces:new-local'))
        : undefined,
  })

  hub.answer('workspaces:menu', workspaceOnly(popUp))
}
