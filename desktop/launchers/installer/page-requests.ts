import * as v from 'valibot'
import { cleaner, isRecord, lenient } from '../../ground/forms.ts'
import type { AppInstaller } from './installer.ts'

/** Of a name, in letters. */
const LONGEST_NAME = 512
/** Of all apps that a person has saved. */
const MOST_APPS = 10_000

const text = v.fallback(v.string(), '')
const wish = v.object({
  id: text,
  name: v.pipe(
    text,
    v.transform((name) => name.slice(0, LONGEST_NAME)),
  ),
  iconPng: lenient(v.instance(Uint8Array)),
  desktopShortcut: v.fallback(v.boolean(), false),
})
const ids = cleaner(v.pipe(v.array(v.string()), v.maxLength(MOST_APPS)))

const idOf = (given: unknown) => v.parse(text, given)

/** What this computer's page may ask of the installer. */
export const pageRequests = {
  'app-install:install': (installer, app) => installer.installApp(v.parse(wish, isRecord(app) ? app : {})),
  'app-install:uninstall': (installer, id) => installer.uninstallApp(idOf(id)),
  'app-install:add-to-desktop': (installer, id) => installer.addToDesktop(idOf(id)),
  'app-install:remove-from-desktop': (installer, id) => installer.removeFromDesktop(idOf(id)),
  'app-install:list': async (installer) => ({
    available: installer.available(),
    apps: await installer.installedApps(),
  }),
  // A page that couldn't read its list sends something else, never an empty one.
  'app-install:cleanup': (installer, all) => installer.cleanup(ids(all)),
} satisfies Readonly<Record<string, (installer: AppInstaller, given: unknown) => Promise<unknown>>>
