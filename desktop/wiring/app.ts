import type { Account } from './account.ts'
import { wireBuying } from './buying.ts'
import type { Ground } from './ground.ts'
import { wireMenus } from './menus.ts'
import { wireNative } from './native.ts'
import { wirePreferences } from './preferences.ts'
import type { wireRail } from './rail.ts'
import type { wireSenders } from './senders.ts'
import type { wireSwitching } from './switching.ts'
import type { wireThisComputer } from './this-computer.ts'
import type { wireWindow } from './window.ts'

/** What people expect of an app beside its window: tray, menus, notes, and choices that last. */
export function wireApp(
  needs: Ground &
    ReturnType<typeof wireThisComputer> &
    ReturnType<typeof wireWindow> & {
      switching: ReturnType<typeof wireSwitching>
      senders: ReturnType<typeof wireSenders>
      account: Account
      rail: ReturnType<typeof wireRail>
      lending: () => { relabel(): void }
      talk: { relabel(): void }
      signInToOrganization: () => void
      telemetry: { readonly usageChosen: () => void }
    },
) {
  const { mainWindow, startupScreen, links, senders, rail } = needs
  const native = wireNative({
    ...needs,
    mainWindow: mainWindow.current,
    localOrHome: senders.localOrHome,
    reveal: links.reveal,
    windowForTray: () => startupScreen.current()?.window ?? mainWindow.current() ?? links.open(),
    menuChanged: () => menu.refresh(),
    wayHome: needs.switching.wayHome,
  })
  const buying = wireBuying({
    ...needs,
    offersKnown() {
      menu.refresh()
      rail.changed()
    },
  })
  const menu = wireMenus({ ...needs, circles: rail.circles, loginItem: native.loginItem, lent: native.lent, buying })
  const preferences = { tellRail: rail.send, native, menu, cloudOffered: buying.offers.ready }
  return {
    native,
    buying,
    menu,
    ...wirePreferences({ ...needs, ...preferences, usageChosen: needs.telemetry.usageChosen }),
  }
}
