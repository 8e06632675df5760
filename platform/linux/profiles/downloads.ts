import { randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, watch } from 'node:fs'
import { constants, copyFile, mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { createEmitter } from '../../emitter.ts'
import type { Page } from '../../pages.ts'
import type { Download } from '../../profiles.ts'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { runInOwnWorld } from '../pages/features/own-world.ts'
import type { Extension } from './extension.ts'
import { freeBytes } from './free-bytes.ts'

/** So many files may pages save between two acts of the person's. They could fill the disk, and the screen with folders. */
const most = 20
/** Nothing works on a full disk. All those files together fit into its last room, unless one of them is larger than this. */
const [lastRoom, small] = [256 * 2 ** 20, 10 * 2 ** 20]

/** How long the engine may take to tell of a file that is there, in milliseconds. */
const telling = 2000
/** A file that the engine is writing or has written, by the id that it tells. */
const file = /^([\da-f-]{36})(\.crdownload)?$/

type Began = Source & Pick<Download, 'name' | 'lastPress'> & { page: Page; part: string; stop(): void }
type Ended = Awaited<Download['ended']>
type Progress = Protocol.Page.DownloadProgressEvent

/** What the extension knows of a download. */
interface ExtensionsView {
  readonly state: 'in_progress' | 'interrupted' | 'complete'
  readonly bytesReceived: number
  readonly totalBytes: number
}
const sizesOf = ({ bytesReceived, totalBytes }: ExtensionsView) => ({ receivedBytes: bytesReceived, totalBytes })

/** What is known of the request that became a download. */
export interface Source {
  readonly urls: readonly string[]
  readonly type: string
}

/**
 * A partition's downloads. The engine writes into a private folder; a finished file moves from there to where the
 * rule or the person wanted it, whole or not at all.
 */
export function createDownloads({
  folder,
  extension,
  sourceOf,
  pickSavePath,
  free = freeBytes,
  log,
}: {
  folder: string
  extension: Extension
  sourceOf(frame: string, url: string): Source
  pickSavePath(proposed: string, page: Page | undefined): Promise<string | undefined>
  free?: typeof freeBytes
  log: (line: string) => void
}) {
  const events = createEmitter<{ download: Download }>()
  const sessions = new Set<Session>()
  /** By id, whether a page's session told of it. */
  const told = new Map<string, boolean>()
  let left = most
  let lastPress = 0
  try {
    // At once: the engine's start would wait for the threads that work in the background.
    rmSync(folder, { recursive: true, force: true })
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    watch(folder, { persistent: false }, (_, name) => meet(name ?? '')).on('error', () => {})
  } catch (error) {
    log(`folder for downloads not ready: ${(error as Error).message}`)
  }

  /** Holds for all pages of the partition, until any of them ends. */
  function decide(session: Session) {
    // Named by the engine's own id, as no two downloads share one. The protocol's types don't know of it here.
    const kept = { behavior: 'allowAndName' as 'allow', downloadPath: folder }
    session.send('Page.setDownloadBehavior', left > 0 ? kept : { behavior: 'deny' })
  }
  function decideAnew() {
    for (const session of sessions.values().take(1)) decide(session)
  }
  function count() {
    left -= 1
    if (left === 0) decideAnew()
  }

  /** Of what a frame saves that was gone before the answer came, nobody is told. It could fill the disk. */
  function meet(name: string) {
    const [, guid] = file.exec(name) ?? []
    if (!guid || told.has(guid)) return
    told.set(guid, false)
    setTimeout(() => {
      if (told.get(guid)) return
      count()
      cancel(guid)
      rm(join(folder, guid), { force: true }).catch(() => {})
    }, telling).unref()
  }

  return {
    on: (run: (download: Download) => void) => events.on('download', run),

    /** Frames too: a bot's app can save something, and the engine's viewer for documents has a button for it. */
    prepare(page: EnginePage, session: Session, kind: 'page' | 'frame') {
      const running = new Map<string, (progress: Progress | undefined) => void>()
      if (kind === 'page') {
        sessions.add(session)
        left = most
        decide(session)
      }
      runInOwnWorld(session, 'acts', acts, () => {
        lastPress = performance.now()
        const wereStopped = left <= 0
        left = most
        if (wereStopped) decideAnew()
      })
      session.on('Page.downloadWillBegin', ({ guid, frameId, url, suggestedFilename }) => {
        told.set(guid, true)
        count()
        const { download, progress, decided } = begin({
          ...sourceOf(frameId, url),
          page,
          name: fileName(suggestedFilename),
          lastPress,
          part: join(folder, guid),
          stop: () => cancel(guid),
        })
        running.set(guid, progress)
        events.emit('download', download)
        if (!decided()) download.cancel()
      })
      session.on('Page.downloadProgress', (event) => {
        running.get(event.guid)?.(event)
        if (event.state !== 'inProgress') running.delete(event.guid)
      })
      session.onEnd(() => {
        if (sessions.delete(session)) decideAnew()
        // The person went on to another page, and it still comes.
        for (const [guid, progress] of running) follow(guid, progress).catch(() => progress(undefined))
      })
    },
  }

  /** The engine's protocol can't end a download without a page of its session. The extension knows it once its file has a name. */
  function cancel(guid: string) {
    const script = `(async () => {
      for (let tries = 0; tries < 50; tries++) {
        const running = await chrome.downloads.search({ state: 'in_progress' })
        const found = running.find(({ filename }) => filename.includes('${guid}'))
        if (found) return chrome.downloads.cancel(found.id)
        await new Promise((done) => setTimeout(done, 100))
      }
    })()`
    extension(script)
      .catch(() => cancelByPage(guid))
      .catch((error) => log(`download not ended: ${error.message}`))
  }

  /** A company's rules can keep the extension from running. One that goes on would fill the disk. */
  async function cancelByPage(guid: string) {
    const [session] = sessions
    if (!session) throw new Error('no page is there')
    const { browserContextId = '' } = (await session.send('Target.getTargetInfo')).targetInfo
    await session.send('Browser.cancelDownload', { guid, browserContextId })
  }

  /** How a download gets on whose page is gone. */
  async function follow(guid: string, progress: (event: Progress | undefined) => void) {
    const look = `chrome.downloads.search({ filenameRegex: '${guid}' }).then(([found]) => found)`
    for (;;) {
      const found = (await extension(look)) as ExtensionsView | undefined
      if (found?.state !== 'in_progress') {
        return progress(
          found && { guid, ...sizesOf(found), state: found.state === 'complete' ? 'completed' : 'canceled' },
        )
      }
      progress({ guid, ...sizesOf(found), state: 'inProgress' })
      await sleep(1000, undefined, { ref: false })
    }
  }

  function begin({ part, stop, ...facts }: Began) {
    const progress = createEmitter<{ got: { received: number; total: number } }>()
    const { promise: ended, resolve: end } = Promise.withResolvers<Ended>()
    const { promise: written, resolve: write } = Promise.withResolvers<boolean>()
    let path: Promise<string | undefined> | undefined
    let cancelled = false
    let size = 0

    const cancel = (why: Ended['state'] = 'cancelled') => {
      if (cancelled) return
      cancelled = true
      stop()
      finish(why, '')
    }
    const finish = (state: Ended['state'], at: string) => {
      end({ state, path: at })
      if (state !== 'completed') rm(part, { force: true }).catch(() => {})
    }
    /** The engine doesn't say why it broke off, and has removed what it had written. */
    const breakOff = async (where: string) => {
      const room = await free(where).catch(() => Number.POSITIVE_INFINITY)
      finish(room < size + small ? 'no-room' : 'interrupted', '')
    }
    const goTo = (where: Promise<string | undefined>, otherwise?: string) => {
      if (path) return
      path = where
      land(where, otherwise).catch(async (error) => {
        log(`download not saved: ${error.message}`)
        const target = await where.catch(() => undefined)
        await breakOff(dirname(target ?? part))
      })
    }
    const land = async (where: Promise<string | undefined>, otherwise?: string) => {
      const target = await where
      if (!target) return cancel()
      if (!(await written) || cancelled) return cancelled ? finish('cancelled', target) : breakOff(folder)
      const put = async (to: string) => {
        await mkdir(dirname(to), { recursive: true })
        await moveWhole(part, to)
        finish('completed', to)
        await dropHalfCopies(dirname(to)).catch((error) => log(`half a download stays: ${error.message}`))
      }
      await put(target).catch((error) => (otherwise ? put(otherwise) : Promise.reject(error)))
    }

    const leaveRoom = async () => {
      if ((await free(folder)) >= lastRoom || cancelled) return
      log('download stopped: the disk is nearly full')
      cancel('no-room')
    }

    const download: Download = {
      ...facts,
      saveTo: (to, otherwise) => goTo(Promise.resolve(to), otherwise),
      proposeTo: (to) => goTo(pickSavePath(to, facts.page)),
      cancel: () => cancel(),
      onProgress: (run) => progress.on('got', run),
      ended,
    }
    return {
      download,
      decided: () => cancelled || path !== undefined,
      progress(event: Progress | undefined) {
        size = Math.max(size, event?.receivedBytes ?? 0, event?.totalBytes ?? 0)
        if (event) progress.emit('got', { received: event.receivedBytes, total: event.totalBytes })
        if (event?.state !== 'inProgress') write(event?.state === 'completed')
        else if (event.receivedBytes > small) leaveRoom().catch(() => {})
        if (cancelled) rm(part, { force: true }).catch(() => {})
      },
    }
  }
}

/** Tells that the person presses something on the page, at most once a second. */
const acts = /* js */ `
let told = -1000
for (const kind of ['mousedown', 'touchstart', 'keydown'])
  addEventListener(kind, ({ isTrusted, timeStamp }) => {
    if (!isTrusted || timeStamp - told < 1000) return
    told = timeStamp
    tell(0)
  }, { capture: true, passive: true })`

/** A server's proposal as a name for a file, and nothing but a name. */
export function fileName(proposed: string): string {
  // Cut first: looking for the blanks at its end takes hours for a name of a few megabytes.
  const name = shortened(basename(proposed.replaceAll('\\', '/')))
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must go
    .replace(/[\u0000-\u001f\u007f\u200e\u200f\u202a-\u202e\u2066-\u2069/:*?"<>|]/g, '_')
    .replace(/^[.\s]+|[.\s]+$/g, '')
  return name || 'download'
}

/** Disks take names of 255 bytes, of which other alphabets need up to four for a letter. Beginning and ending stay. */
function shortened(name: string): string {
  const bytes = Buffer.from(name)
  if (bytes.length <= 200) return name
  return `${bytes.subarray(0, 150)}${bytes.subarray(-50)}`.replaceAll('\ufffd', '')
}

const halfCopy = '.half-download'
/** No disk is so slow, in milliseconds. */
const longestCopy = 24 * 3_600_000

/** The app was killed as it wrote them to another disk. Nobody sees them there, and they can be large. */
async function dropHalfCopies(folder: string) {
  for (const name of await readdir(folder)) {
    if (!name.startsWith('.') || !name.endsWith(halfCopy)) continue
    const path = join(folder, name)
    if (Date.now() - (await stat(path)).mtimeMs > longestCopy) await rm(path)
  }
}

/** Also to another disk, where the file is first written out beside its place. */
async function moveWhole(from: string, to: string) {
  try {
    await rename(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    const beside = join(dirname(to), `.${randomUUID()}${halfCopy}`)
    try {
      await copyFile(from, beside, constants.COPYFILE_EXCL)
      const file = await open(beside, 'r+')
      await file.sync().finally(() => file.close())
      await rename(beside, to)
    } catch (failure) {
      await rm(beside, { force: true })
      throw failure
    }
    await rm(from, { force: true })
  }
}
