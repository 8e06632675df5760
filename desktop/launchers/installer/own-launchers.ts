import { lstat, readdir, rm } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import type { Log } from '../../ground/log.ts'
import { reasonOf, succeeds } from '../../ground/steps.ts'
import { entriesOf, type InstalledApps, type InstalledFile } from './installed-apps.ts'
import type { LauncherSystem } from './launcher-system.ts'
import { appKey, firstFreeName, nameKey } from './names.ts'

/** Tells what the app wrote from what is the person's, finds free names beside that, and removes its own alone. */
export function createOwnLaunchers({
  system,
  trash,
  log,
}: {
  system: LauncherSystem
  trash: (path: string) => Promise<unknown>
  log: Log
}) {
  return { isOwn, ownOf, isAmong, isFree, freeName, isInPlace, remove, removeAll, sweep }

  /** On some disk, "Notes" and "NOTES" are one file: what another app has in either way is taken. */
  function freeName(apps: InstalledApps, id: string, place: string, base: string) {
    const taken = new Set(
      entriesOf(apps)
        .filter(([other]) => other !== id)
        .flatMap(([, app]) => app.files)
        .filter(({ kind, path }) => kind === system.kind && nameKey(dirname(path)) === nameKey(place))
        .map(({ path }) => nameKey(basename(path))),
    )
    return firstFreeName(
      base,
      async (name) => !taken.has(nameKey(name + system.ending)) && isFree(id, join(place, name + system.ending)),
    )
  }

  async function isFree(id: string, path: string): Promise<boolean> {
    return !(await isThere(path)) || isOwn(id, { path, kind: system.kind })
  }

  /** Whether what lies there now is what the app wrote for this id. */
  async function isOwn(id: string, file: InstalledFile | undefined): Promise<boolean> {
    const found = file && (await lstat(file.path).catch(() => undefined))
    if (!file || !found) return false
    if (file.kind === 'icon') return found.isFile() && basename(file.path).includes(appKey(id))
    const isKind = file.kind === 'bundle' ? found.isDirectory() : found.isFile()
    return isKind && file.kind === system.kind && system.isOf(file.path, id).catch(() => false)
  }

  async function ownOf(id: string, files: readonly InstalledFile[]): Promise<readonly InstalledFile[]> {
    const own = await Promise.all(files.map((file) => isOwn(id, file)))
    return files.filter((_, at) => own[at])
  }

  /** Where "Notes" and "notes" are one file, an app that changes its name so has it still. */
  async function isAmong(files: readonly InstalledFile[], { path }: InstalledFile): Promise<boolean> {
    const alike = files.find((file) => nameKey(file.path) === nameKey(path))
    if (!alike || alike.path === path) return alike !== undefined
    const [one, other] = await Promise.all(
      [lstat(alike.path), lstat(path)].map((found) => found.catch(() => undefined)),
    )
    return one !== undefined && one.ino === other?.ino
  }

  /** Whatever the list says, only these folders are touched. */
  function isInPlace(path: string, desktop: string | undefined) {
    return [system.folder, system.icon.folder, desktop].some((place) => place && isSame(dirname(path), place))
  }

  async function remove(id: string, file: InstalledFile, desktop: string | undefined): Promise<boolean> {
    const { path, kind } = file
    if (!isInPlace(path, desktop)) {
      log(`left ${path}: outside the launcher folders`)
      return false
    }
    if (!(await isThere(path))) return true
    if (!(await isOwn(id, file))) {
      log(`left ${path}: not a launcher this app wrote for ${id}`)
      return false
    }
    // It may hold what the person put there.
    if (kind === 'bundle' && (await succeeds(trash(path)))) return true
    return succeeds(rm(path, { recursive: true }))
  }

  /** Answers what is left. */
  async function removeAll(id: string, files: readonly InstalledFile[], desktop: string | undefined) {
    const left: string[] = []
    for (const file of files) if (!(await remove(id, file, desktop))) left.push(file.path)
    return left
  }

  /** Removes what a write that was cut off has left. */
  async function sweep(place: string) {
    const { leftovers } = system
    if (!leftovers) return
    for (const name of await readdir(place).catch(() => []))
      if (leftovers.test(name))
        await rm(join(place, name), { recursive: true, force: true }).catch((error) =>
          log(`left ${name}: ${reasonOf(error)}`),
        )
  }
}

const isSame = (one: string, other: string) => resolve(one) === resolve(other)
const isThere = (path: string) => succeeds(lstat(path))
