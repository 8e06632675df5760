import type { Hub } from '../../../platform/hub.ts'
import type { Page } from '../../../platform/pages.ts'
import type { AppWindow, Windows } from '../../../platform/windows.ts'
import type { Log } from '../../ground/log.ts'
import { runSteps } from '../../ground/steps.ts'

/** What the desktop knows of the looks that pages can wear: the colour behind the page. */
export const SKIN_CHROME = {
  midnight: { page: '#121212' },
  atelier: { page: '#f5f1eb' },
  foundry: { page: '#100e0b' },
  lagoon: { page: '#dfeceb' },
  graphite: { page: '#111214' },
  linen: { page: '#eceff3' },
  dusk: { page: '#121014' },
  daylight: { page: '#fcfcfc' },
  meadow: { page: '#ffffff' },
  pop: { page: '#fdf5ea' },
  halloween: { page: '#110d16' },
  diwali: { page: '#100d1f' },
  aurora: { page: '#0b0c0b' },
} as const
export type SkinId = keyof typeof SKIN_CHROME
const DEFAULT_SKIN: SkinId = 'midnight'

export const isKnownSkin = (id: unknown): id is SkinId => typeof id === 'string' && Object.hasOwn(SKIN_CHROME, id)

/** The default skin's where there is no such skin. */
export const skinChrome = (id: unknown) => SKIN_CHROME[isKnownSkin(id) ? id : DEFAULT_SKIN]

export function skinIsLight(id: unknown): boolean {
  const colour = Number.parseInt(skinChrome(id).page.slice(1), 16)
  const [red, green, blue] = [colour >> 16, (colour >> 8) & 255, colour & 255]
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue > 127.5
}

/** Lets what is native around a page follow the skin that the page wears. */
export function installSkins({
  hub,
  windows,
  mainWindow,
  isRail,
  wearInTalk,
  wearInRail,
  log,
}: {
  hub: Hub
  windows: Windows
  mainWindow: () => AppWindow | undefined
  /** Whether this is the page of the rail of places, which only follows. */
  isRail: (page: Page) => boolean
  wearInTalk: (skin: SkinId) => void
  wearInRail: (skin: SkinId) => void
  log: Log
}) {
  return hub.answer('desktop:skin', ({ page }, skin) => {
    if (!isKnownSkin(skin)) return false
    if (isRail(page)) return true
    const main = mainWindow()
    const steps = [
      { name: 'skin of talk', run: () => wearInTalk(skin) },
      { name: 'skin of the window', run: () => (windows.holding(page) ?? main)?.setColour(skinChrome(skin).page) },
      { name: 'skin of the rail', run: () => page === main?.page && wearInRail(skin) },
    ]
    runSteps(steps, log)
    return true
  })
}
