import * as v from 'valibot'
import type { Desk } from '../../../platform/desk.ts'
import type { Hub, Sender } from '../../../platform/hub.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import type { PageClasses } from '../../pages/senders/page-classes.ts'

const settingsPage = v.pipe(v.string(), v.regex(/^[a-z-]{1,32}$/))

/** One circle of the window's rail. */
export interface RailRow {
  readonly id: string
  readonly name: string
  readonly active?: boolean
  /** Whether it opens in this window. */
  readonly opens?: boolean
  readonly profile?: unknown
  readonly account?: unknown
  readonly cloudId?: unknown
}

/** The places whose Settings this window can show: no workspaces, other accounts' places or Clouds in the making. */
const settingsPlaces = (rail: readonly RailRow[]) =>
  rail.filter(({ opens, profile, account, cloudId }) => opens === true && !profile && !account && !cloudId)

/** The place switch on the Settings screen. A place's page never learns what other places there are. */
export function installSettingsPlaces({
  hub,
  desk,
  workspaceOnly,
  mainWindow,
  rail,
  open,
  shows,
  openSettings,
}: {
  hub: Pick<Hub, 'answer'>
  desk: Pick<Desk, 'popUpMenu'>
  workspaceOnly: PageClasses['workspaceOnly']
  mainWindow: () => AppWindow | undefined
  rail: () => readonly RailRow[]
  /** Settles once the place's page has loaded, or the person chose another. */
  open: (id: string) => Promise<unknown>
  shows: (id: string) => boolean
  openSettings: (page: string) => void
}) {
  let showing = false
  const places = () => settingsPlaces(rail())

  async function popUp(_: Sender, asked: unknown) {
    const window = mainWindow()
    const listed = places()
    if (showing || !window || listed.length < 2) return
    const page = v.is(settingsPage, asked) ? asked : undefined
    showing = true
    try {
      await desk.popUpMenu(
        listed.map(({ id, name, active = false }) => ({
          kind: 'checkbox' as const,
          label: name,
          checked: active,
          click: () => void choose(id, page),
        })),
        window,
      )
    } finally {
      showing = false
    }
  }

  async function choose(id: string, page: string | undefined) {
    const place = places().find((listed) => listed.id === id)
    if (!place || place.active) return
    try {
      await open(id)
      if (page && shows(id)) openSettings(page)
    } catch {
      // The switch tells the person itself; the page that asked learns nothing.
    }
  }

  hub.answer(
    'settings:places',
    workspaceOnly(() => places().length),
  )
  hub.answer('settings:place-menu', workspaceOnly(popUp))
}
