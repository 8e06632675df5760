/** What this computer lends to one Cloud, as lending itself keeps it. */
export interface LentTo {
  readonly enabled: boolean
  readonly folders: readonly { readonly path: string; readonly write: boolean }[]
  /** Commands may run here. */
  readonly terminal: boolean
  readonly problem?: string | undefined
}

/** What the person reads of it before bots move: whether the move changes anything. */
interface MoveLending {
  readonly paused: boolean
  /** My Cloud can work in every folder of these bots already. */
  readonly folderLent: boolean
  readonly terminal: boolean
}

export function moveLending({
  state = null,
  paused = false,
  folders,
  home,
  platform = process.platform,
}: {
  readonly state?: LentTo | null
  /** Lending as a whole is. */
  readonly paused?: boolean
  /** In which the bots work. */
  readonly folders: readonly string[]
  readonly home: string | undefined
  readonly platform?: NodeJS.Platform
}): MoveLending {
  const isPaused = paused || state?.problem === 'paused'
  const lent = !isPaused && state?.enabled ? state : undefined
  // One that is lent for reading alone doesn't count: the move would let bots write there.
  const writable = (lent?.folders ?? []).flatMap(({ path, write }) => (write ? path : []))
  // Every Cloud of the person's own is lent their home folder by itself.
  const roots = isPaused || !home ? writable : [...writable, home]
  const worksIn = folders.filter(Boolean)
  const isLent = (folder: string) => roots.some((root) => isInside(folder, root, platform))
  return {
    paused: isPaused,
    folderLent: worksIn.length > 0 && worksIn.every(isLent),
    terminal: lent?.terminal === true,
  }
}

/** Whether a folder is another one or lies in it, as this system's disks tell names apart. */
export function isInside(child: string, parent: string, platform: NodeJS.Platform = process.platform): boolean {
  const [inner, outer] = [child, parent].map((path) => keyOf(path, platform)) as [string, string]
  return inner !== '' && outer !== '' && (inner === outer || inner.startsWith(`${outer}/`))
}

function keyOf(path: string, platform: NodeJS.Platform) {
  const plain = path.replaceAll('\\', '/').replace(/\/+$/, '')
  return platform === 'win32' || platform === 'darwin' ? plain.toLowerCase() : plain
}

/** A folder as the person reads it: from their home folder on, where that has a short name. */
export function shownFolder(folder: string, home: string | undefined, platform: NodeJS.Platform = process.platform) {
  if (platform === 'win32' || !home || !isInside(folder, home, platform)) return folder
  return `~${folder.slice(home.replace(/\/+$/, '').length)}`
}
