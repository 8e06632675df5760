import { type Clock, realClock, wait } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { ServerEndingError } from '../../this-computer/lease/lease-record.ts'
import { aboutDisk } from './about-disk.ts'
import type { BootPlaces, BootWorkspace } from './boot-places.ts'
import type { HeldLease } from './data-folders.ts'

/** Longer than a server takes that ends in order. */
const SERVER_ENDS_MS = 10_000
const LOOK_AGAIN_MS = 100

interface Needs {
  readonly places: BootPlaces
  readonly workspace: BootWorkspace
  readonly lease: HeldLease
  readonly defaultDir: string
  readonly startServer: () => Promise<boolean>
  /** A child that would not stop: nothing may start beside it. */
  readonly hasStuckServer: () => boolean
  /** Ends the server that an earlier app left behind in a folder. False where it can't be. */
  readonly endLeftServer: (dir: string) => boolean
  /** Asks the person where another computer seems to use a folder. False when they leave it to that one. */
  readonly freeFromOther: (dir: string) => Promise<boolean> | undefined
  readonly isQuitting: () => boolean
  readonly errorBox: (title: string, body: string) => Promise<unknown>
  /** Says it over the first window, which would cover a box that was there before. */
  readonly tellOnceOpen: (title: string, body: string) => unknown
  readonly quit: () => void
  readonly t: NativeText
  readonly log: Log
  readonly clock?: Clock
}

/** Which folder the local server starts on, and what becomes of the launch when a place's folder won't do. */
export function createBootFolder(needs: Needs) {
  const { places, workspace, lease, defaultDir, isQuitting, errorBox, tellOnceOpen, t, log, clock = realClock } = needs

  return {
    /** False when the launch ends here. */
    async lease(): Promise<boolean> {
      if (await tookWorkspace()) return true
      const { dataDir, missingDir } = await places.bootFolder(defaultDir)
      if (missingDir) {
        log(`boot environment ${missingDir} is missing; falling back to the default data dir`)
        places.stayHere()
        tellOnceOpen(t('native.boot.folderMissing.title'), t('native.boot.folderMissing.body', { folder: missingDir }))
      }
      return takeLease(dataDir)
    },

    /** After a first start that failed: tries once more on this computer's own folder. False when the launch ends here. */
    async fallBack(): Promise<boolean> {
      const folder = lease.dir()
      if (isQuitting() || folder === defaultDir) return true
      log(`boot environment ${folder} did not start; falling back to the default data dir`)
      workspace.forget()
      places.stayHere()
      let started = false
      if (!needs.hasStuckServer()) {
        lease.release('boot fallback lease release failed')
        if (!(await takeLease(defaultDir))) return false
        started = await needs.startServer()
      }
      if (isQuitting()) return true
      const outcome = started ? 'unhealthy' : 'failed'
      const tell = started ? tellOnceOpen : errorBox
      const shown = tell(t(`native.boot.${outcome}.title`), t(`native.boot.${outcome}.body`, { folder }))
      if (started) return true
      await shown
      needs.quit()
      return false
    },
  }

  /** One that can't open gives way without a word. */
  async function tookWorkspace(): Promise<boolean> {
    try {
      const folder = workspace.folder()
      if (!folder) return false
      await needs.freeFromOther(folder)
      await take(folder)
      return true
    } catch (error) {
      log(`the workspace open last time can't open now (${(error as Error).message})`)
      workspace.forget()
      return false
    }
  }

  /** After an app that was killed, its server may still be writing there. */
  async function take(dir: string) {
    let end = clock.now() + SERVER_ENDS_MS
    for (let mayEnd = true; ; await wait(clock, LOOK_AGAIN_MS)) {
      try {
        return lease.take(dir)
      } catch (error) {
        if (!(error instanceof ServerEndingError)) throw error
        if (clock.now() < end) continue
        // One that hangs would keep the person from their bots there until this computer starts anew.
        if (!mayEnd || !needs.endLeftServer(dir)) throw error
        log(`ended the server that an earlier launch left in ${dir}`)
        mayEnd = false
        end += SERVER_ENDS_MS
      }
    }
  }

  async function takeLease(dir: string): Promise<boolean> {
    let isLeft = false
    try {
      isLeft = (await needs.freeFromOther(dir)) === false
      await take(dir)
      return true
    } catch (error) {
      const { message, cause = '' } = error as Error
      log(`data folder ${dir} not taken: ${message} ${cause}`.trim())
      const why = aboutDisk(cause, t) || message || t('native.boot.unsafe.fallback')
      const title = t('native.boot.unsafe.title')
      if (dir !== defaultDir) {
        // Whoever can write to a place's folder mustn't keep the person from their own bots.
        places.stayHere()
        if (!isLeft) tellOnceOpen(title, why)
        return takeLease(defaultDir)
      }
      if (!isLeft) await errorBox(title, why)
      needs.quit()
      return false
    }
  }
}
