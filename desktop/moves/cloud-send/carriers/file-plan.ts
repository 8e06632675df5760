import type { BotFile } from '../bot-file.ts'
import { arrivals, type FileThere, keptBoth } from '../kept-both.ts'

/** Where a file goes, and over what. */
export interface FileTarget {
  readonly to: string
  /** The file that lies there now, which the move itself put there and nobody has changed since. */
  readonly replaces?: string
  /** It goes beside a file of the Cloud's own. */
  readonly beside: boolean
}

/** Which files go. None ever goes over a file that the Cloud made or changed itself. */
export function planFiles({
  here,
  there,
  put,
  label,
}: {
  here: readonly BotFile[]
  there: readonly FileThere[]
  /** What the move put where, by its SHA-256. */
  put: { get(path: string): string | undefined }
  label: string | null
}) {
  const arrived = arrivals(there)
  const hashes = new Map(there.map(({ path, sha256 }) => [path, sha256]))
  const taken = new Set(here.map(({ path }) => path))

  return {
    files: here.filter((file) => !arrived(file)),
    /** The places that a file may take, the best first: the next one is for when another file came in between. */
    *targets({ path }: BotFile): Generator<FileTarget> {
      for (let number = 0; ; number += 1) {
        const to = number ? keptBoth(path, label, number) : path
        // A name that another file of this computer's has, or has just taken, is that one's.
        if (number && taken.has(to)) continue
        const held = hashes.get(to)
        if (held !== undefined && held !== put.get(to)) continue
        taken.add(to)
        yield { to, beside: number > 0, ...(held !== undefined && { replaces: held }) }
      }
    },
  }
}
