import { mkdirSync } from 'node:fs'
import type { Child } from '../../../platform/children.ts'
import type { HeldLease } from '../../app/launch/data-folders.ts'
import type { MainWindow } from '../../app/main-window/main-window.ts'
import type { Clock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { activeRemote, savedPlace } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { createServerLauncher } from '../../this-computer/server-child/server-launcher.ts'
import type { ServerSupervisor } from '../../this-computer/server-child/server-supervisor.ts'
import { withActive } from '../environments/edits.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'
import { reviveAfterFailedSwitch, switchLocalEnvironment } from './folder-transaction.ts'
import { showsThisComputer } from './shown-page.ts'

interface Needs {
  /** Only a packaged app has one to move, and only while it isn't another computer's window. */
  readonly hasOwnServer: () => boolean
  readonly isQuitting: () => boolean
  /** The port of this launch: the folder's pages keep their origin. */
  readonly serverPort: () => number
  readonly supervisor: Pick<ServerSupervisor, 'child' | 'ready' | 'pause' | 'resume'>
  readonly launcher: Pick<ReturnType<typeof createServerLauncher>, 'startServerAgain' | 'stopUtilityServer'>
  readonly lease: HeldLease
  /** Asks the person where another computer seems to use a folder. False when they leave it to that one. */
  readonly freeFromOther: (dir: string) => Promise<boolean> | undefined
  readonly places: SavedPlaces
  /** The count of clicks on a place: while it stands, the person waits for this very move. */
  readonly turn: () => number
  readonly mainWindow: Pick<MainWindow, 'current' | 'navigate'>
  /** The address of this computer's own page. */
  readonly localPage: () => string
  readonly errorBox: (title: string, body: string) => Promise<unknown>
  readonly t: NativeText
  readonly log: Log
  readonly clock?: Clock
}

interface FolderSwitchManner {
  /** No box when it fails: the caller tells the person. */
  readonly quiet?: boolean
  /** Only the server moves; the window and the place on screen stay. */
  readonly background?: boolean
}

export type FolderSwitchAnswer =
  { readonly ok: true } | { readonly ok: false; readonly error: 'dev' | 'busy' | 'switch-failed' }

/** Moves the local server from one data folder to another, one move at a time. */
export function createFolderSwitch(needs: Needs) {
  const { hasOwnServer, serverPort, supervisor, launcher, lease, places, turn, mainWindow, t, log } = needs
  let underWay: Promise<void> | undefined

  return {
    /** The id is that of the place that the folder belongs to; this computer's for its own folders. */
    async switchLocalEnvironmentTo(
      targetDir: string,
      targetId: string,
      manner: FolderSwitchManner = {},
    ): Promise<FolderSwitchAnswer> {
      if (!hasOwnServer()) return { ok: false, error: 'dev' }
      // The former folder's server runs until they have answered, and on if they leave this one alone.
      const freed = underWay ? undefined : needs.freeFromOther(targetDir)
      if (freed && !(await freed)) {
        if (!manner.quiet) tellFailure()
        return { ok: false, error: 'switch-failed' }
      }
      if (underWay) return { ok: false, error: 'busy' }
      const { promise, resolve } = Promise.withResolvers<void>()
      underWay = promise
      try {
        return (await move(targetDir, targetId, manner)) ? { ok: true } : { ok: false, error: 'switch-failed' }
      } finally {
        underWay = undefined
        resolve()
      }
    },
    isSwitching: () => underWay !== undefined,
    /** Settles once no move is under way. */
    async settled() {
      while (underWay) await underWay
    },
    /** The folder that the server runs on, or ran on last. */
    dir: lease.dir,
    /** Whether a server lives there. One that isn't this app's own never moves. */
    runsOn: (dir: string) => lease.dir() === dir && (!hasOwnServer() || supervisor.child() !== undefined),
  }

  async function move(targetDir: string, targetId: string, { quiet = false, background = false }: FolderSwitchManner) {
    const previousDir = lease.dir()
    const asked = turn()
    const overtaken = () => turn() !== asked
    let follows = false

    supervisor.pause()
    const failure = await switchLocalEnvironment({
      targetDir,
      targetId,
      port: serverPort(),
      deps: {
        stopChild,
        releaseLease: lease.giveBack,
        createDir: (dir) => mkdirSync(dir, { recursive: true, mode: 0o700 }),
        acquireLease: lease.take,
        startChild: () => startOn(targetDir),
        // A start waits until the server answers.
        probeReady: () => 'ready',
        rollback: () => goBackTo(previousDir),
        persistActive(id) {
          if (!savedPlace(places.current(), id)) throw new Error('the place was forgotten meanwhile')
          follows = !background && (!overtaken() || showsLocalServer())
          if (follows) places.persistEnvironments(withActive(places.current(), id))
        },
        log,
      },
    }).then((answer) => (answer.ok ? undefined : answer.error), reasonOf)

    if (failure !== undefined) {
      log(`environment switch to ${targetDir} failed (${failure})`)
      // Nobody waits for a place that was left for another.
      if (!quiet && !overtaken() && !needs.isQuitting()) tellFailure()
    } else if (follows && mainWindow.current()) {
      // What a newer click has begun to open goes on.
      void mainWindow.navigate(needs.localPage(), { keepingRecovery: overtaken() })
    }
    supervisor.resume()
    if (failure !== undefined && !supervisor.child()) await revive(targetDir, previousDir)
    return failure === undefined
  }

  function tellFailure() {
    void needs.errorBox(t('native.dialog.switchEnv.title'), t('native.dialog.switchEnv.body'))
  }

  /** A page of the local server shows whatever folder that is on, so the place must follow it. */
  function showsLocalServer() {
    return !activeRemote(places.current()) && showsThisComputer(mainWindow.current())
  }

  /** Also stops a child that is not ready yet: two would write to one folder. */
  async function stopChild() {
    if (!(await launcher.stopUtilityServer(supervisor.child()))) throw new Error('the server child did not stop')
  }

  async function startOn(dir: string): Promise<Child | undefined> {
    const { proc } = await launcher.startServerAgain(dir)
    return proc && supervisor.ready(proc) ? proc : undefined
  }

  /** A child that won't stop keeps its folder, and nothing starts beside it. */
  async function goBackTo(dir: string) {
    await stopChild()
    try {
      lease.giveBack()
    } catch (error) {
      log(`switch rollback lease release failed: ${reasonOf(error)}`)
    }
    lease.take(dir)
    if (await startOn(dir)) return
    log(`switch rollback could not restart the server on ${dir}`)
    throw new Error(`could not restart the server on ${dir}`)
  }

  async function revive(targetDir: string, previousDir: string) {
    log(`environment switch to ${targetDir} left no server child; restarting the active environment`)
    await reviveAfterFailedSwitch({
      previousDir,
      acquireLease: lease.take,
      startChild: startOn,
      log,
      ...(needs.clock && { clock: needs.clock }),
    })
  }
}
export type FolderSwitch = ReturnType<typeof createFolderSwitch>
