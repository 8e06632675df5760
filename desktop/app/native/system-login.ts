import type { JsonFile } from '../../ground/json-file.ts'

/** The list that macOS and Windows keep of what starts when the person signs in, as far as it concerns this app. */
export interface SystemLogin {
  /** Whether the app's usual entry is there, with exactly these arguments. */
  isOn(args?: readonly string[]): boolean
  /** Adds or removes an entry: the app's usual one without a name. */
  set(on: boolean, entry?: { readonly name?: string; readonly args?: readonly string[] }): void
  /** Windows: every entry that starts this program. The person can switch one off and leave it in the list. */
  entries(): readonly { readonly name: string; readonly args?: readonly string[]; readonly enabled: boolean }[]
  /** macOS: whether the list started this launch. */
  startedApp(): boolean
}

/** What the system's list can't tell, kept from launch to launch. */
export function createLoginMarks(file: JsonFile) {
  const read = (): Record<string, unknown> => {
    try {
      return { ...(file.read() as object) }
    } catch {
      return {}
    }
  }
  return {
    has: (mark: LoginMark) => read()[mark] === true,
    save(mark: LoginMark, value: boolean) {
      try {
        file.write({ ...read(), [mark]: value })
      } catch {
        // The entry itself counts for more than whose it is.
      }
    },
  }
}

/** "added": the entry is lending's own (macOS). "declined": the person switched it off, so lending adds none (Windows). */
type LoginMark = 'added' | 'declined'
