import { constants } from 'node:fs'
import { access, readdir, readFile, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'

export interface Entry {
  readonly name: string
  readonly folder: boolean
}

/** Made when the first list is sorted: it takes some milliseconds. */
let byName: Intl.Collator['compare'] | undefined

/** What lies in a folder, folders first. Fails when it can't be read. */
export async function listFolder(path: string, shows: (entry: Entry) => boolean): Promise<Entry[]> {
  const found = await readdir(path, { withFileTypes: true })
  const entries = await Promise.all(
    found.map(async (entry) => ({
      name: entry.name,
      folder: entry.isDirectory() || (entry.isSymbolicLink() && (await isFolder(join(path, entry.name)))),
    })),
  )
  byName ??= new Intl.Collator(undefined, { numeric: true }).compare
  const compare = byName
  return entries.filter(shows).sort((a, b) => Number(b.folder) - Number(a.folder) || compare(a.name, b.name))
}

export const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  )

export const isFile = (path: string) =>
  stat(path).then(
    (found) => found.isFile(),
    () => false,
  )

/** Whether files can be made in it. */
export const isWritable = (folder: string) =>
  access(folder, constants.W_OK | constants.X_OK).then(
    () => true,
    () => false,
  )

/** The path itself when it is a folder, or the nearest one above it. */
export async function nearestFolder(path: string): Promise<string> {
  if (path === dirname(path) || (await isFolder(path))) return path
  return nearestFolder(dirname(path))
}

/** Disks and sticks that the person has plugged in, by the folders where desktops put them. */
export async function mountedVolumes(): Promise<{ name: string; path: string }[]> {
  const table = await readFile('/proc/self/mountinfo', 'utf8').catch(() => '')
  const spelled = (path: string) => path.replace(/\\([0-7]{3})/g, (_, code) => String.fromCharCode(parseInt(code, 8)))
  return table
    .split('\n')
    .map((line) => spelled(line.split(' ')[4] ?? ''))
    .filter((path) => /^(\/run)?\/media\/.|^\/mnt\/./.test(path))
    .map((path) => ({ name: basename(path), path }))
}
