import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Bus, Peer } from './bus.ts'

const settings: Peer = {
  service: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  face: 'org.freedesktop.portal.Settings',
}
const place = 'org.freedesktop.appearance'
const name = 'color-scheme'
const prefersDark = 1
const startLimit = 500

/**
 * Whether the person prefers dark colours. It looks where the engine does for its pages, in the same order, so that
 * windows have their pages' colour before these are drawn.
 */
export function createTheme({
  bus,
  env,
  themeName,
  onThemeName = () => {},
}: {
  bus: Bus
  env: NodeJS.ProcessEnv
  /** The name of the theme that the desktop tells its programs over the display. */
  themeName: () => Promise<string | undefined>
  /** Tells when that may be another one. */
  onThemeName?: (changed: () => void) => void
}) {
  let dark = isDark(env.GTK_THEME)
  let first: Promise<void> | undefined
  let tell = (_dark: boolean) => {}

  return {
    /** What is known by now; the first call begins to look. */
    dark() {
      first ??= look()
      return dark
    },
    /** Settles with the first reading, or when the desktop takes too long to wait for it. */
    ready() {
      first ??= look()
      return Promise.race([first, new Promise<void>((settle) => setTimeout(settle, startLimit).unref())])
    },
    /** For pages: without the settings portal, the engine looks only as it starts. */
    onUnseen(run: typeof tell) {
      tell = run
    },
  }

  async function look() {
    bus.hear(settings, 'SettingChanged', ([changed, key, value]) => {
      if (changed === place && key === name) dark = value === prefersDark
    })
    // The older of the two ways to ask: every portal knows it.
    const [value] = await bus.call(settings, 'Read', 'ss', [place, name]).catch(() => [])
    dark = value === undefined ? await themeIsDark() : value === prefersDark
    if (value === undefined) onThemeName(lookAgain)
  }

  async function lookAgain() {
    const now = await themeIsDark()
    if (now === dark) return
    dark = now
    tell(dark)
  }

  /** For desktops without the settings portal. */
  async function themeIsDark(): Promise<boolean> {
    const told = env.GTK_THEME || (await themeName())
    if (told) return isDark(told)
    const folder = env.XDG_CONFIG_HOME || join(env.HOME ?? '/', '.config')
    const chosen = await readFile(join(folder, 'gtk-3.0/settings.ini'), 'utf8').catch(() => '')
    return (
      /^gtk-application-prefer-dark-theme *= *(1|true)/im.test(chosen) ||
      isDark(/^gtk-theme-name *= *(.*)/m.exec(chosen)?.[1])
    )
  }
}

/** Themes tell by their names alone, such as "Adwaita:dark" or "Greybird-dark". */
const isDark = (theme = '') => /[:-]dark(er)?\b/i.test(theme)
