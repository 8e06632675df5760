import { createHash } from 'node:crypto'
import { chmodSync, lstatSync, mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'

/**
 * Where connections that several runs share have their sockets; nothing where they can't be shared. macOS takes no longer
 * path than 104 bytes, so it lies in the common temporary folder, where anybody could have made it before.
 */
export function controlFolder({
  home,
  platform = process.platform,
  parent = '/tmp',
}: {
  home: string
  platform?: NodeJS.Platform
  parent?: string
}): string | undefined {
  if (platform === 'win32') return undefined
  const user = process.getuid?.() ?? 0
  const ofHome = createHash('sha256').update(resolve(home)).digest('hex').slice(0, 8)
  const folder = join(parent, `kiv-sshi-${user}-${ofHome}`)
  try {
    // One that exists is looked at below.
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const there = lstatSync(folder)
    if (!there.isDirectory() || there.uid !== user) return undefined
    chmodSync(folder, 0o700)
    return folder
  } catch {
    return undefined
  }
}
