import { join } from 'node:path'
import * as v from 'valibot'
import { fittingEntries, fittingItems, lenient } from '../../ground/forms.ts'
import { jsonFile, replaceFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'

const installedFile = v.object({
  path: v.string(),
  kind: v.picklist(['bundle', 'shortcut', 'desktop-entry', 'icon']),
  /** It is the app's item on the Desktop. */
  desktop: lenient(v.literal(true)),
})
const installedApp = v.object({
  name: v.fallback(v.string(), ''),
  /** The launcher, then its icon, then the item on the Desktop. */
  files: fittingItems(installedFile),
  /** What started the desktop app when they were written. */
  target: lenient(v.string()),
  /** Linux: the class of the app's windows. */
  windowClass: lenient(v.string()),
  /** The data folder that the app is from, where it isn't the usual one. */
  dataDir: lenient(v.string()),
})
const document = v.object({ version: v.literal(1), apps: fittingEntries(installedApp) })

export type InstalledFile = v.InferOutput<typeof installedFile>
export type InstalledApp = v.InferOutput<typeof installedApp>
/** By the apps' ids, in the order in which they were first installed. */
export type InstalledApps = Readonly<Record<string, InstalledApp | undefined>>

export const entriesOf = (apps: InstalledApps) => Object.entries(apps) as [string, InstalledApp][]

/** What the app wrote for each saved app. What lies there now is each launcher's own to say. */
export const installedAppsFile = (folder: string, log: Log) => ({
  read(): InstalledApps {
    try {
      return v.parse(document, jsonFile(pathIn(folder)).read()).apps
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
      // Whatever else keeps it from being read may pass, and the next write would replace it.
      if (!(error instanceof SyntaxError || error instanceof v.ValiError)) throw error
      log('[app-install] the list of installed launchers was unreadable; starting it again')
      return {}
    }
  },
  write: (apps: InstalledApps) => replaceFile(pathIn(folder), JSON.stringify({ version: 1, apps }, null, 2)),
})

const pathIn = (folder: string) => join(folder, 'installed.json')

/** The files that start this app, or one that it saved. Whoever could write to them would have the person run anything. */
export const startFiles = (folder: string, { APPIMAGE }: NodeJS.ProcessEnv, log: Log): readonly string[] => [
  ...(APPIMAGE ? [APPIMAGE] : []),
  ...entriesOf(installedAppsFile(folder, log).read()).flatMap(([, { files }]) => files.map(({ path }) => path)),
]
