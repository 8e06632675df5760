import { closeSync, existsSync, fchmodSync, openSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { basename, dirname } from 'node:path/posix'
import type { FileState } from '../../../platform/desk.ts'
import type { Landed, LandingNeeds } from '../../files-sync/disk/lent-works.ts'
import { sha256File } from '../../files-sync/disk/scan.ts'
import { halfDownload, land, type TrashItem, whatIsAt } from '../../files-sync/landing.ts'
import { clashPath, validWirePath, windowsProblem } from '../../files-sync/rules.ts'
import { passStopper, type StagedChange } from '../../files-sync/sync-client.ts'
import { roomAt } from '../../ground/full-disk.ts'
import { protectedPlaces } from '../jobs/boundary/protected-places.ts'
import { refuseChange } from '../jobs/boundary/refused-changes.ts'
import { isInside } from '../jobs/boundary/version-control.ts'
import { allowedWay } from '../jobs/boundary/walk.ts'
import { makeMissingFolders } from '../jobs/files/change-file.ts'
import { Refusal } from '../jobs/refusal.ts'

/**
 * Lands what bots did in a folder's copy while this computer was away, within what they may do here live. Only what nobody
 * has touched since gives way, to the trash. What can't land waits at My Cloud.
 */
export async function landChanges(
  { client, folderId, folder, home, protectedPaths, texts, known, trashItem, mayLand, markDownloaded }: LandingNeeds,
  { now = Date.now, platform = process.platform }: { now?: () => number; platform?: NodeJS.Platform } = {},
): Promise<Landed> {
  const kept: Landed['kept'][number][] = []
  let problem: string | null = null
  if (!folder.write) return { kept, problem }
  const changes = await client.staged(folderId)
  const places = protectedPlaces(protectedPaths)

  for (const change of changes) {
    const { id, path, sha256 } = change
    try {
      const landed = await landOne(change)
      if (!landed) break
      await client.stagedDone(folderId, id, sha256)
      const { beside } = landed
      if (beside !== undefined) kept.push({ path, beside, at: now() })
    } catch (error) {
      // One file that doesn't come keeps no other back. Where My Cloud is out of reach, the pass ends with its next question.
      if (passStopper(error) && !(await answers())) break
      problem ??= `${path}: ${(error as Error).message}`
    }
  }
  return { kept, problem }

  function answers(): Promise<boolean> {
    return client.staged(folderId).then(
      () => true,
      (error) => !passStopper(error),
    )
  }

  function allowed(path: string) {
    return allowedWay(folder, path, (way) => {
      if (isInside(way, '.git')) throw new Refusal(texts.gitProtected)
      refuseChange({ folder, way, places, home })
    })
  }

  /** Answers where the bot's version lies, if that is beside something of the person's. Nothing once no more may land. */
  async function landOne({ id, path, sha256, baseSha256 }: StagedChange): Promise<{ beside?: string } | undefined> {
    if (!validWirePath(path) || (platform === 'win32' && windowsProblem(path)))
      throw new Refusal(texts.nameNotSupported)
    const here = asSpelledIn(folder.path, path)
    makeMissingFolders(() => allowed(here))
    // Held open: whatever is put in its place from here on gets nothing.
    using above = allowed(dirname(here))
    const at = (name: string) => join(above.target, basename(name))
    const own = at(here)
    // It came before, and My Cloud didn't hear of that.
    if ((await contentOf(own, path))?.sha256 === sha256) return {}

    const half = halfDownload(own, { folderId, path: id })
    rmSync(half, { force: true })
    // Made first, so that a folder which takes nothing costs no download.
    const file = openSync(half, 'wx', 0o600)
    try {
      if (!(await client.stagedFile(folderId, id, half, (bytes) => bytes <= roomAt(above.target))))
        throw new Error(texts.diskFull)
      if ((await sha256File(half)) !== sha256) throw new Error(texts.changeDamaged)
      await markDownloaded(half)
      if (!(await mayLand())) return undefined

      const there = whatIsAt(own)
      const content = await contentOf(own, path)
      if (content?.sha256 === sha256) return {}
      const isUntouched = there ? content !== undefined && content.sha256 === baseSha256 : baseSha256 === null
      // Some disks have no trash, and then the old version stays where it is.
      const isInPlace =
        isUntouched && !isOpen(above.target, basename(here)) && (await landAs(here, content).catch(() => false))
      const landed = isInPlace ? {} : { beside: await landBeside() }
      if (there?.isFile()) keepRights(file, there.mode)
      return landed
    } finally {
      closeSync(file)
      rmSync(half, { force: true })
    }

    /** False where the person has something of their own there by now. */
    async function landAs(name: string, replaces?: FileState): Promise<boolean> {
      const trash: TrashItem = (_, as) => trashItem(join(folder.path, name), as)
      const landed = await land(half, at(name), { replaces: replaces ?? null, trashItem: trash })
      // It travels on at once: nobody writes to it any more.
      if (landed) known.set(name.normalize('NFC'), { sha256, ...landed })
      return landed !== undefined
    }

    async function landBeside(): Promise<string> {
      const taken = new Set<string>()
      for (;;) {
        const beside = clashPath(here, now(), (one) => taken.has(one), texts.newFromCloud)
        allowed(beside)[Symbol.dispose]()
        const there = whatIsAt(at(beside))
        if (there?.isFile() && (await sha256File(at(beside))) === sha256) return beside
        if (!there && (await landAs(beside))) return beside
        taken.add(beside)
      }
    }
  }

  /** What a file holds. Nothing where it isn't one by itself, or changes right now. */
  async function contentOf(file: string, path: string) {
    const found = whatIsAt(file)
    if (!found?.isFile() || found.nlink !== 1) return undefined
    const { size, mtimeMs, ino } = found
    const before = known.get(path)
    if (before?.size === size && before.mtimeMs === mtimeMs) return before
    const content = { sha256: await sha256File(file), size, mtimeMs }
    const after = whatIsAt(file)
    if (after?.size !== size || after.mtimeMs !== mtimeMs || after.ino !== ino) return undefined
    known.set(path, content)
    return content
  }
}

/**
 * A file's place by the names that stand here: a disk can hold an accent as a mark of its own, as old archives do. What My
 * Cloud has is spelled in one way only, and with a second folder of the same name nothing would travel any more.
 */
function asSpelledIn(folder: string, path: string): string {
  const spelled: string[] = []
  for (const name of path.split('/')) spelled.push(spelledIn(join(folder, ...spelled), name))
  return spelled.join('/')
}

function spelledIn(folder: string, name: string): string {
  const isPlain = name === name.normalize('NFD')
  if (isPlain || whatIsAt(join(folder, name)) || !whatIsAt(folder)?.isDirectory()) return name
  return readdirSync(folder).find((one) => one.normalize('NFC') === name) ?? name
}

/** Somebody has it open in an office program, which would save over whatever came meanwhile. Some notes lack its first letters. */
function isOpen(folder: string, name: string): boolean {
  const notes = [`.~lock.${name}#`, ...[0, 1, 2].map((from) => `~$${name.slice(from)}`)]
  return notes.some((note) => existsSync(join(folder, note)))
}

/** A script still runs, and what was only to be read still is. Set once the file has its name: Windows removes no such half. */
function keepRights(file: number, mode: number) {
  try {
    fchmodSync(file, mode & 0o777)
  } catch {
    // Not every disk has them.
  }
}
