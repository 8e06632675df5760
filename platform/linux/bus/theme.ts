import type { Bus, Peer } from './bus.ts'

const settings: Peer = {
  service: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  face: 'org.freedesktop.portal.Settings',
}
const place = 'org.freedesktop.appearance'
const name = 'color-scheme'
const startLimit = 500

/** Whether the person prefers dark colours, kept from the desktop's signals. */
export function createTheme({ bus, env }: { bus: Bus; env: NodeJS.ProcessEnv }) {
  // Desktops without the settings portal often name the theme's dark variant here.
  let dark = /[:-]dark$/i.test(env.GTK_THEME ?? '')
  let first: Promise<void> | undefined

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
  }

  async function look() {
    bus.hear(settings, 'SettingChanged', ([changed, key, value]) => {
      if (changed === place && key === name) take(value)
    })
    // The older of the two ways to ask: every portal knows it.
    const [value] = await bus.call(settings, 'Read', 'ss', [place, name]).catch(() => [])
    take(value)
  }

  /** 1 stands for dark, 2 for light; anything else is no preference. */
  function take(value: unknown) {
    if (value === 1 || value === 2) dark = value === 1
  }
}
