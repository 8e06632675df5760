import { existsSync } from 'node:fs'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf, runSteps, type Step } from '../../ground/steps.ts'
import { createTurns } from '../../ground/turns.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { setUpFolder } from './first-settings.ts'
import { cleanWorkspaceDir, DEFAULT_PROFILE, PROFILE_ID, profileAt, profileDir, runsOn } from './folders.ts'
import { readFreezeMarker, readLanguage } from './own-copy-files.ts'
import { guardOwnCopy } from './own-copy-guard.ts'

/** The longest that a click on a workspace waits while this computer's own copy is held. */
const HOLD_WAIT_MS = 15_000
/** Between the asks while another switch is under way: short enough for a click. */
const BUSY_WAITS_MS = [500, 1_000, 2_000, 4_000] as const

const HELD = "not opened (this computer's own copy is held: its freeze is being lifted, or it is being forgotten)"

export interface SwapAnswer {
  readonly ok: boolean
  readonly error?: unknown
}
interface Manner {
  /** Nobody waits for it: the window stays, and no click ends it. */
  readonly background?: boolean
  /** The window stays: whoever asks moves it. */
  readonly windowStays?: boolean
}
interface Swap {
  readonly folder: string
  readonly windowStays: boolean
  /** The count of the person's clicks when this was asked for; none where no further click ends it. */
  readonly asked: number | undefined
  /** Looked at before each ask: another switch may have done it meanwhile. */
  readonly isNeeded?: () => boolean
}

export type CleanWorkspace = ReturnType<typeof createCleanWorkspace>

/**
 * Lets the person work on beside this computer's own data folder, which a move may have frozen: in a clean workspace,
 * or in workspaces of their own. There is one local server, so opening one moves it onto another folder.
 */
export function createCleanWorkspace({
  dataDir,
  running,
  swap,
  switchSettled,
  allowed,
  turn,
  isElsewhere,
  afterSwap,
  clock = realClock,
  t,
  log,
}: {
  /** This computer's own data folder. */
  dataDir: () => string
  /** The folder that the local server runs on. */
  running: () => string | undefined
  /** Moves the server onto a folder, and the window to its page unless that happens in the background. */
  swap: (dir: string, how?: { readonly background: true }) => Promise<SwapAnswer>
  /** Settles once nobody moves the server, as a switch to a saved folder does. */
  switchSettled: () => Promise<unknown>
  allowed: () => boolean
  /** How often the person chose a place. */
  turn: () => number
  /** They look at a place that isn't on this computer. */
  isElsewhere: () => boolean
  /** What looks again once another folder's server runs, in order. */
  afterSwap: readonly Step[]
  clock?: Clock
  t: NativeText
  log: Log
}) {
  const beingRemoved = new Set<string>()
  /** One swap at a time: a second would stop the server that the first has just started. */
  const { inTurn, idle } = createTurns()
  let swapping = false
  let holds = 0
  let released = Promise.withResolvers<void>()

  const stranded = () => runsOn(running(), cleanWorkspaceDir(dataDir()))
  const profile = () => profileAt(dataDir(), running())
  const active = () => stranded() || profile() !== undefined
  const onDataDir = () => runsOn(running(), dataDir())
  const ownCopy = () => !swapping && onDataDir()

  /** Moves the server back onto the data folder. */
  const goBack = (isNeeded: () => boolean, { background = false }: Pick<Manner, 'background'>) =>
    inTurn(async () => {
      const asked = background ? undefined : turn()
      return !isNeeded() || swapTo({ folder: dataDir(), windowStays: background, asked, isNeeded })
    })
  /** With `from`, only off that workspace. */
  const leave = ({ from, ...manner }: Pick<Manner, 'background'> & { readonly from?: string } = {}) =>
    goBack(() => (from === undefined ? active() : profile() === from), manner)

  return {
    /** Whether the clean workspace or one of the person's own runs. */
    active,
    stranded,
    /** The workspace of the person's own that runs. */
    profile,
    ownCopy,
    marker: () => readFreezeMarker(dataDir()),
    leave,
    /** Off whatever else runs, behind the window: a saved folder too. */
    toCopy: () => goBack(() => !onDataDir(), { background: true }),

    /** Opens the clean workspace in place of the frozen copy, behind the window. True also when another folder runs, which stays. */
    enter(): Promise<boolean> {
      const asked = turn()
      return inTurn(async () => {
        if (active()) return true
        const refusal = whyClosed()
        if (refusal) return refuse('clean workspace', refusal)
        if (!onDataDir()) return true
        return openFolder('clean workspace', { folder: cleanWorkspaceDir(dataDir()), windowStays: true, asked })
      })
    },

    /** Opens a workspace of the person's own; in the background only one that was opened before. */
    open(
      id: string = DEFAULT_PROFILE,
      { background = false, windowStays = background }: Manner = {},
    ): Promise<boolean> {
      const asked = background ? undefined : turn()
      return inTurn(async () => {
        const name = `profile ${id}`
        if (!PROFILE_ID.test(id)) return refuse(`profile ${shownId(id)}`, "not opened (not a profile's name)")
        if (beingRemoved.has(id)) return refuse(name, 'not opened (it is being removed)')
        if (profile() === id) return true
        const refusal = whyClosed()
        if (refusal) return refuse(name, refusal)
        const folder = profileDir(dataDir(), id)
        if (background && !existsSync(folder))
          return refuse(name, 'not started in the background (it has no folder yet)')
        return openFolder(name, { folder, windowStays, asked })
      })
    },

    /** Off the clean workspace alone, behind the window. */
    leaveClean: () => goBack(stranded, { background: true }),

    settled,

    /** Brings this computer's own copy back for work that must reach it, and keeps everything else closed meanwhile. */
    async holding<Result>(work: () => Promise<Result>): Promise<Result> {
      if (holds === 0) released = Promise.withResolvers()
      holds += 1
      try {
        if (!(await leave({ background: isElsewhere() }))) throw new Error(t('native.home.ownCopyNotReady'))
        return await work()
      } finally {
        holds -= 1
        if (holds === 0) released.resolve()
      }
    },
    /** True once nothing holds this computer's own copy, false when that takes too long. */
    async unheld(limitMs = HOLD_WAIT_MS): Promise<boolean> {
      if (holds === 0) return true
      return Promise.race([released.promise.then(() => true), wait(clock, limitMs).then(() => false)])
    },

    /** Does what takes a workspace's folder away, while nobody can open it and no server is on its way there. */
    async removing<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
      beingRemoved.add(id)
      try {
        await settled()
        return await work()
      } finally {
        beingRemoved.delete(id)
      }
    },
    isBeingRemoved: (id: string) => beingRemoved.has(id),

    realCopy: guardOwnCopy({ dataDir, ownCopy, t }),
  }

  /** Once nobody moves the server: only then is it known where it stands, as a switch that fails goes back. */
  async function settled() {
    await idle()
    await switchSettled()
  }

  function whyClosed(): string | undefined {
    if (!allowed()) return "not opened (this app can't sign in here)"
    return holds > 0 ? HELD : undefined
  }

  function refuse(name: string, why: string): false {
    log(`${name}: ${why}`)
    return false
  }

  async function openFolder(name: string, to: Swap): Promise<boolean> {
    try {
      setUpFolder(to.folder, readLanguage(dataDir()))
    } catch (error) {
      return refuse(name, `could not set it up (${reasonOf(error)})`)
    }
    return swapTo(to)
  }

  async function swapTo(to: Swap): Promise<boolean> {
    swapping = true
    const { ok, error } = await askForSwap(to).catch((error) => ({ ok: false, error }))
    swapping = false
    if (!ok)
      return refuse('clean workspace', `could not start on ${to.folder} (${error ? reasonOf(error) : 'no answer'})`)
    runSteps(afterSwap, log)
    return true
  }

  /** None begins for a place that the person has left since. */
  async function askForSwap({ folder, windowStays, asked, isNeeded = () => true }: Swap): Promise<SwapAnswer> {
    for (let attempt = 0; await isStillNeeded(isNeeded); attempt += 1) {
      if (asked !== undefined && turn() !== asked)
        return { ok: false, error: 'busy, and another place was asked for meanwhile' }
      const answer = await (windowStays ? swap(folder, { background: true }) : swap(folder))
      const pause = BUSY_WAITS_MS[attempt]
      if (answer.error !== 'busy' || pause === undefined) return answer
      await wait(clock, pause)
    }
    return { ok: true }
  }

  /** Another switch has done it only once it is over: one that fails goes back. */
  async function isStillNeeded(isNeeded: () => boolean): Promise<boolean> {
    if (!isNeeded()) await switchSettled()
    return isNeeded()
  }
}

/** Short, quoted and on one line, whatever it holds. */
export const shownId = (id: unknown) => JSON.stringify(String(id).slice(0, 80))
