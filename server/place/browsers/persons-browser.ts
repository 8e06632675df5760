import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'
import type { CookieSource, PaneCookie } from '../../../desktop/viewers/browser-panes/browser-pane-wire.ts'

const FILE = 'made-up-browser.json'
const cookie = v.object({ name: v.string(), value: v.string() })
const browserForm = v.object({
  name: v.string(),
  /** By profile and host, what the person is signed in with. */
  profiles: v.record(v.string(), v.record(v.string(), v.array(cookie))),
})

/** Stands in for the browser that the person uses otherwise. Somebody is signed in there at what runs on this computer. */
const FIRST = {
  name: 'Made-up browser',
  profiles: {
    Home: {
      localhost: [{ name: 'signed-in', value: 'made-up-secret' }],
      '127.0.0.1': [{ name: 'signed-in', value: 'made-up-secret' }],
    },
  },
}

export function openPersonsBrowser(dataDir: string) {
  const file = join(dataDir, FILE)
  const read = () => {
    if (!existsSync(file)) writeFileSync(file, JSON.stringify(FIRST, null, 2), { mode: 0o600 })
    return v.parse(browserForm, JSON.parse(readFileSync(file, 'utf8')))
  }
  const hostOf = (site: string) => URL.parse(site)?.hostname ?? ''

  return {
    sources(): CookieSource[] {
      const { name, profiles } = read()
      const all = Object.keys(profiles).map((profile) => ({ id: profile, name: profile }))
      return [{ id: 'made-up', name, engine: 'chromium', profiles: all }]
    },
    knows: (site: string) => Object.values(read().profiles).some((hosts) => hostOf(site) in hosts),
    cookies(site: string, profile: string): PaneCookie[] {
      const { protocol = '', origin = '' } = URL.parse(site) ?? {}
      const found = read().profiles[profile]?.[hostOf(site)] ?? []
      const looks = { path: '/', secure: protocol === 'https:', httpOnly: true, sameSite: 'lax' } as const
      return found.map((one) => ({ ...one, ...looks, url: `${origin}/` }))
    },
  }
}
