import { dirname } from 'node:path'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { folderThere } from '../../ground/folder-there.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { DataDirLeaseError } from '../../this-computer/lease/lease-record.ts'

type Later<Value = unknown> = Value | Promise<Value>

/** What a move of the local server is made of. */
export interface FolderOperations {
  /** Fails when the child won't stop. */
  stopChild(): Later
  releaseLease(): Later
  createDir(dir: string): Later
  acquireLease(dir: string): Later
  startChild(port: number): Later<{ readonly pid: number | undefined } | undefined>
  /** Anything but "ready" is a failure, by that word. */
  probeReady(port: number, pid: number): Later<string | undefined>
  /** Brings the former folder back, with a server on it. Fails when it can't. */
  rollback(port: number): Later
  persistActive(id: string): Later
  log: Log
}

type FolderAnswer = { readonly ok: true } | { readonly ok: false; readonly error: string; readonly rolledBack: boolean }

/** What ends a move once the former folder was given up. */
class Aborted extends Error {
  readonly word: string
  constructor(word: string, message: string) {
    super(message)
    this.word = word
  }
}

/**
 * Moves the one local server onto another folder, or leaves it where it was. Fails only while the former folder is still
 * held. The place is saved last, so that a move that didn't finish never names the new one.
 */
export async function switchLocalEnvironment({
  targetDir,
  targetId,
  port,
  deps,
}: {
  targetDir: string
  targetId: string
  port: number
  deps: FolderOperations
}): Promise<FolderAnswer> {
  await deps.stopChild()
  await deps.releaseLease()
  try {
    await settleOn(targetDir, port, deps)
    await attempt('persist-failed', 'active-ID persistence failed', () => deps.persistActive(targetId))
    return { ok: true }
  } catch (error) {
    if (!(error instanceof Aborted)) throw error
    deps.log(`switch to ${targetDir} aborted: ${error.message}`)
    return { ok: false, error: error.word, rolledBack: await rolledBack(port, deps) }
  }
}

async function settleOn(dir: string, port: number, deps: FolderOperations) {
  const target = await validateTargetDir(dir)
  if (!target.ok) throw new Aborted(target.error, 'target unavailable')
  if (target.needsCreate) await attempt('unavailable', 'cannot create directory', () => deps.createDir(dir))
  await attempt('locked', leaseFailure, () => deps.acquireLease(dir))

  const child = await attempt('start-failed', 'child start threw', () => deps.startChild(port))
  if (child?.pid === undefined || !Number.isInteger(child.pid)) throw new Aborted('start-failed', 'child did not start')

  const { pid } = child
  const outcome = await attempt('probe-failed', 'health probe threw', () => deps.probeReady(port, pid))
  if (outcome !== 'ready') throw new Aborted(outcome || 'unhealthy', `health probe returned ${outcome}`)
}

const leaseFailure = (error: unknown) =>
  error instanceof DataDirLeaseError ? 'lease held' : 'lease acquisition failed'

async function attempt<Value>(
  word: string,
  what: string | ((error: unknown) => string),
  run: () => Later<Value>,
): Promise<Value> {
  try {
    return await run()
  } catch (error) {
    throw new Aborted(word, `${typeof what === 'string' ? what : what(error)} (${reasonOf(error)})`)
  }
}

async function rolledBack(port: number, { rollback, log }: FolderOperations): Promise<boolean> {
  try {
    await rollback(port)
    return true
  } catch (error) {
    log(`switch rollback failed: ${reasonOf(error)}`)
    return false
  }
}

/**
 * Whether the server can move there. A folder without a parent lies on a disk that isn't there: it is never made, since
 * it would then stand in the disk's place.
 */
async function validateTargetDir(dataDir: string) {
  if (!(await folderThere(dirname(dataDir)))) return { ok: false, error: 'unavailable' } as const
  return { ok: true, needsCreate: !(await folderThere(dataDir)) } as const
}

/**
 * Brings the server back on its former folder after a move that left none. What fails is tried again after a while; a
 * start that merely gave no child is not.
 */
export async function reviveAfterFailedSwitch({
  previousDir,
  acquireLease,
  startChild,
  log,
  delays = [1_000, 2_000, 4_000],
  clock = realClock,
}: {
  previousDir: string
  /** Does nothing for a folder that is still held. */
  acquireLease: (dir: string) => Later
  startChild: (dir: string) => Later
  log: Log
  delays?: readonly number[]
  clock?: Clock
}): Promise<boolean> {
  for (let tries = 0; ; tries += 1) {
    try {
      await acquireLease(previousDir)
      if (await startChild(previousDir)) return true
      log(`could not restart the server on ${previousDir} after the failed environment switch`)
      return false
    } catch (error) {
      const delay = delays[tries]
      if (delay === undefined) {
        log(`gave up restarting the server on ${previousDir} after the failed environment switch (${reasonOf(error)})`)
        return false
      }
      log(`restart on ${previousDir} after the failed environment switch failed (${reasonOf(error)}); retrying`)
      await wait(clock, delay)
    }
  }
}
