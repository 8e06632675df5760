/** The longest name of a computer in a file's name, in UTF-16 units. */
const LABEL_MAX = 60
/** What half a character becomes on its way. */
const REPLACED = '\uFFFD'

interface NameParts {
  /** The folder and what comes before the ending. */
  readonly before: string
  readonly ending: string
}

function partsOf(path: string): NameParts {
  const name = path.lastIndexOf('/') + 1
  const dot = path.lastIndexOf('.')
  return dot > name ? { before: path.slice(0, dot), ending: path.slice(dot) } : { before: path, ending: '' }
}

const cleanLabel = (label: string | null) =>
  (label ?? '')
    .replace(/[^\p{L}\p{N} ._'-]+/gu, ' ')
    .replace(/ +/g, ' ')
    .trim()

/**
 * The name that a file takes beside another one of its name: "notes.md" becomes "notes (Mac).md". Where that name is
 * taken as well, a number follows the label.
 */
export function keptBoth(path: string, label: string | null, number = 1): string {
  const { before, ending } = partsOf(path)
  // Cut after the trimming: copies made long ago must be found again.
  const whole = cleanLabel(label).slice(0, LABEL_MAX) || 'this computer'
  if (number === 1) return `${before} (${whole})${ending}`
  const more = ` ${number}`
  const cut = whole.slice(0, LABEL_MAX - more.length).replace(/[\uD800-\uDBFF]$/, '')
  return `${before} (${cut.trimEnd()}${more})${ending}`
}

export interface FileThere {
  readonly path: string
  readonly sha256: string
}

/** Finds files by what is in them, wherever their names allow it. */
export function arrivals(there: Iterable<FileThere>) {
  const byHash = Map.groupBy(there, ({ sha256 }) => sha256)
  /** Whether this file is there, under its own name or one that it took beside another. */
  return ({ path, sha256 }: FileThere): boolean => {
    const same = byHash.get(sha256) ?? []
    const { before, ending } = partsOf(path)
    return same.some((copy) => {
      if (copy.path === path) return true
      if (!copy.path.startsWith(`${before} (`) || !copy.path.endsWith(`)${ending}`)) return false
      const label = copy.path.slice(before.length + 2, copy.path.length - ending.length - 1)
      return isLabel(label)
    })
  }
}

/** Whether `keptBoth` could have made this label. */
function isLabel(label: string): boolean {
  const full = label.length === LABEL_MAX
  const read = full && label.endsWith(REPLACED) ? `${label.slice(0, -1)}x` : label
  // One letter more keeps a space that the cut left at the end.
  return label !== '' && cleanLabel(full ? `${read}x` : read).slice(0, LABEL_MAX) === read
}
