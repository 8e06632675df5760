import { readdirSync, readFileSync, watch } from 'node:fs'
import { join } from 'node:path'
import { extensionId } from '../profiles/extension.ts'
import { takesExtensions } from './find-program.ts'

/** Where an administrator says what the engine may do, whichever program runs it. */
const managed = '/etc/chromium/policies/managed'

/** What none of the app's pages shows with. They reach this computer's server by a proxy of the app's own. */
const obstacles: Readonly<Record<string, (value: unknown) => boolean>> = {
  DeveloperToolsAvailability: (value) => value === 2,
  ProxyMode: Boolean,
  ProxySettings: (value) => Boolean(Object(value).ProxyMode),
  RemoteDebuggingAllowed: (value) => value === false,
}

/** Why the engine can't show the app's pages on this computer, if its administrator keeps it from that. */
export function forbidden(folder = managed): string | undefined {
  for (const file of filesIn(folder)) {
    const found = Object.entries(rulesIn(file)).find(([name, value]) => obstacles[name]?.(value))
    if (found)
      return `By ${file}, ${found[0]} is set for Chromium on this computer. The app can't show its pages with that.`
  }
}

/** Which rules for extensions can keep the app's own from running, or from some pages. So can any that isn't listed. */
const limits: Readonly<Record<string, (value: unknown) => boolean>> = {
  ExtensionInstallAllowlist: () => false,
  ExtensionInstallForcelist: () => false,
  ExtensionInstallSources: () => false,
  ExtensionInstallBlocklist: (ids) => meansOurs(`${ids}`),
  ExtensionSettings: (byId) => meansOurs(`${Object.keys(Object(byId))}`),
}

const meansOurs = (ids: string) => ids.includes('*') || ids.includes(extensionId)

/** Whether the app's own extension may not run everywhere, as on many companies' computers. */
export const limitsExtensions = (folder = managed, program?: string): boolean =>
  !takesExtensions(program) ||
  filesIn(folder).some((file) =>
    Object.entries(rulesIn(file)).some(
      ([name, value]) => name.startsWith('Extension') && (limits[name]?.(value) ?? true),
    ),
  )

/** Tells once a new rule does that, since the engine heeds it within seconds. */
export function onceLimited(run: () => void, folder = managed) {
  try {
    const watching = watch(folder, { persistent: false }, () => {
      if (!limitsExtensions(folder)) return
      watching.close()
      run()
    }).on('error', () => {})
  } catch {
    // Nobody manages this computer.
  }
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder).map((name) => join(folder, name))
  } catch {
    return [] // As on nearly every computer.
  }
}

function rulesIn(file: string): object {
  try {
    return Object(JSON.parse(plain(readFileSync(file, 'utf8'))))
  } catch {
    return {}
  }
}

/** The engine also takes what administrators leave in such files: a mark at the beginning, comments, and commas too many. */
function plain(text: string): string {
  const outsideTexts = (what: RegExp, from: string) =>
    from.replace(new RegExp(`("(?:\\\\.|[^"\\\\])*")|${what.source}`, 'g'), (_, kept = '') => kept)
  const uncommented = outsideTexts(/\/\/.*|\/\*[\s\S]*?\*\//, text.replace(/^\ufeff/, ''))
  return outsideTexts(/,(?=\s*[\]}])/, uncommented)
}
