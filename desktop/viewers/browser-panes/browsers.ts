import type { Page } from '../../../platform/pages.ts'
import type { Download } from '../../../platform/profiles.ts'
import type { AppWindow, View } from '../../../platform/windows.ts'
import type { DialogGate } from './browser-pane-under-dialog.ts'

/** A bot's browser, as the server asked for it. */
export interface Browser {
  readonly id: string
  readonly partition: string
  /** The folder that all its downloads go to. */
  readonly downloads: string
  /** In the order in which they were made. */
  readonly tabs: Map<string, Tab>
  /** Under way, by the id that the server knows them by. */
  readonly items: Map<string, Download>
  /** The tab that it shows. */
  active?: string | undefined
  /** When the server was last told that the person is in one of its tabs. */
  told?: { readonly tab: string; readonly at: number }
}

/** A page of a browser: laid over the window's page, or a window of its own that the person opened from there. */
export interface Tab {
  readonly id: string
  readonly browser: Browser
  readonly page: Page
  readonly view?: View
  readonly window?: AppWindow
  /** The tab whose page opened it. */
  readonly opener?: string
  readonly gate: DialogGate
  /** What the debugging protocol calls it. */
  target?: string
  /** Keys and clicks of the bot's that the page hasn't taken yet. */
  inFlight: number
  botInputAt: number
  personAt: number
  /** The last window that its page wanted. */
  wanted?: { readonly url: string; readonly gesture: boolean; readonly at: number }
  /** The window that the person opened last from there. */
  popup?: Tab
}

export type Browsers = Map<string | undefined, Browser>

export const allTabs = (browsers: Browsers): Tab[] => [...browsers.values()].flatMap(({ tabs }) => [...tabs.values()])
