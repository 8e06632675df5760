import { mkdirSync, rmSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { roomAt } from '../../ground/full-disk.ts'
import { besideFile, halfDownload, land, localFile, type TrashItem, whatIsAt } from '../landing.ts'
import { foldKey, neverFromCloud, RESERVE_BYTES, windowsProblem } from '../rules.ts'
import { carryOut, type FolderPassResult, newResult, settleStatus } from './carry-out.ts'
import { type Download, planOutputs } from './plan.ts'
import { cloudFiles, type FolderPass, scanFolder } from './read-both-sides.ts'
import { sha256File } from './scan.ts'
import { THE_PERSONS } from './sync-state.ts'

interface OutputsPass extends FolderPass {
  readonly platform?: NodeJS.Platform
  readonly trashItem: TrashItem
  readonly markDownloaded?: (file: string) => Promise<unknown>
  /** How much room the disk of a folder has. */
  readonly freeBytes?: (folder: string) => number
}

/** Brings a bot's work here, and never removes or changes anything of the person's. */
export async function fetchOutputs(pass: OutputsPass): Promise<FolderPassResult> {
  const { client, state, folderId, local, now = Date.now, goesOn = () => true } = pass
  const { platform = process.platform, trashItem, markDownloaded = async () => {}, freeBytes = roomAt } = pass
  const result = newResult()
  const { base, scan } = await scanFolder(pass)
  const isWritable = (path: string) => !neverFromCloud(path) && (platform !== 'win32' || windowsProblem(path) === null)
  const cloud = await cloudFiles(pass, isWritable)
  const spelled = ignoresCase(local, platform) ? asSpelledIn(cloud) : <Listing>(listing: Listing) => listing
  const pc = spelled(scan.entries)
  const { downloads, records } = planOutputs({ base: spelled(base), pc, cloud })
  // A folder that the person removed comes back with something new in it.
  if (downloads.length > 0) mkdirSync(local, { recursive: true })
  result.files = cloud.size
  result.done = result.files - downloads.length
  result.unfinished = scan.cutShort
  const isWaiting = cloud.keys().some((path) => 'unsettled' in (pc.get(path) ?? {}))
  if (isWaiting) result.againInMs = scan.againInMs
  state.atOnce(() => {
    for (const { path, ...row } of records) state.setBase(folderId, path, row)
  })
  await carryOut(downloads, { state, folderId, result, goesOn }, async (download) => {
    const came = await receive(download)
    if (came === 'no room') result.waitingBytes += download.size
    else if (came === 'paused') result.unfinished = true
    else result.done += 1
  })
  return settleStatus(result)

  async function receive({ path, sha256: listed, size, replace }: Download) {
    if (freeBytes(local) - size < RESERVE_BYTES) return 'no room'
    const own = localFile(local, path)
    // Also where a disk takes two names for one: both files stay.
    const isBeside = !replace && whatIsAt(own) !== undefined
    const taken = (one: string) => pc.has(one) || cloud.has(one)
    const target = isBeside ? besideFile(local, path, { at: now(), taken }) : own
    mkdirSync(dirname(target), { recursive: true })
    const half = halfDownload(own, { folderId, path })
    const { sha256: told, paused } = await client.download({ folderId, path, size }, half, goesOn)
    if (paused) return 'paused'
    const sha256 = await sha256File(half)
    if (sha256 !== (told ?? listed)) {
      rmSync(half, { force: true })
      throw new Error('The download was damaged; it will be fetched again.')
    }
    await markDownloaded(half)
    const landed = await land(half, target, { replaces: replace, trashItem })
    if (landed) state.setBase(folderId, path, { sha256, ...(isBeside ? THE_PERSONS : landed) })
    // Somebody was quicker. The next pass finds a place beside that.
    else rmSync(half, { force: true })
    return 'done'
  }
}

/** Whether a folder's disk takes "A.txt" and "a.txt" for one file. */
function ignoresCase(folder: string, platform: NodeJS.Platform): boolean {
  if (platform === 'win32') return true
  const name = basename(folder)
  const turned = name.replace(/[a-z]/i, (letter) => (letter < 'a' ? letter.toLowerCase() : letter.toUpperCase()))
  if (turned === name) return platform === 'darwin'
  const [one, other] = [folder, folder.slice(0, -name.length) + turned].map(whatIsAt)
  return one !== undefined && one.ino === other?.ino && one.dev === other.dev
}

/** A file that was given another such name at My Cloud is still the one that is here. */
function asSpelledIn(cloud: ReadonlyMap<string, unknown>) {
  const spelling = new Map([...cloud.keys()].map((path) => [foldKey(path), path]))
  return <Entry>(listing: ReadonlyMap<string, Entry>): ReadonlyMap<string, Entry> => {
    const spelled = (path: string) => (cloud.has(path) ? path : (spelling.get(foldKey(path)) ?? path))
    const respelled = [...listing].map(([path, entry]) => [spelled(path), entry] as const)
    // Whatever has just this name counts before others.
    return new Map([...respelled, ...listing])
  }
}
