import type { Clock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { DEFAULT_PROFILE, profileDir } from '../../this-computer/workspaces/folders.ts'
import { holdsBots } from '../../this-computer/workspaces/holds-bots.ts'
import type { ShownPlace } from './clicks.ts'

/** After the quiet start of a launch, and for a window that takes longer to load. */
const TRY_AT_MS = [15_000, 45_000, 120_000] as const
/** Between the first and the last try, one follows whenever the window comes to rest. */
const TRIES_MS = { from: TRY_AT_MS[0], to: TRY_AT_MS[2] + 1_000 }
const BUSY_RETRY_MS = 30_000
const BUSY_TRIES = 20

/**
 * While the person lives on My Cloud, the bots that stayed here are in a workspace of their own. With the places used
 * together, its server starts behind My Cloud's page, and gives way to the frozen copy again when the switch goes off.
 */
export function createTogetherBackground({
  cloudHome,
  comingHome,
  on,
  shown,
  dataDir,
  appOpen,
  workspaces: { ownCopy, profile, open, leave },
  busy,
  endLink,
  clock,
  log,
}: {
  /** Whether the person's bots live on My Cloud. */
  cloudHome: () => boolean
  /** Whether they are on their way back, for which the frozen copy has to run. */
  comingHome: () => boolean
  /** The switch, whatever workspace runs. */
  on: () => boolean
  shown: () => ShownPlace | undefined
  dataDir: () => string
  /** Whether a saved app of this computer's is open in its own window: one of the frozen copy needs that to run. */
  appOpen: () => boolean
  workspaces: {
    /** Whether this computer's own folder is what runs, with nobody moving the server. */
    ownCopy(): boolean
    /** The workspace that runs instead. */
    profile(): string | undefined
    open(id: string, how: { background: true }): Promise<boolean>
    leave(how: { background: true }): Promise<boolean>
  }
  /** Whether that workspace's bots are at work. */
  busy: () => Promise<boolean>
  /** Ends the link of that workspace's bots with other places, by its own server. */
  endLink: () => Promise<unknown>
  clock: Clock
  log: Log
}) {
  /**
   * waiting → starting → started → stopping → resting, and from there back to waiting when the switch goes on again.
   * In `started` the workspace runs because of this and nobody else.
   */
  let state: 'waiting' | 'starting' | 'started' | 'stopping' | 'resting' = 'resting'
  let waitingSince = 0
  /** The switch when it last decided anything; unknown before the launch came to it. */
  let wasOn: boolean | undefined
  const timers = new Set<() => void>()

  function later(ms: number, run: () => void) {
    const callOff = clock.after(ms, () => {
      timers.delete(callOff)
      run()
    })
    timers.add(callOff)
  }
  function callOffAll() {
    for (const callOff of timers) callOff()
    timers.clear()
  }
  const failed = (what: string) => (error: unknown) => log(`together: ${what} (${reasonOf(error)})`)

  /** The one place that decides what comes next. What is under way comes back here at its end. */
  function decide() {
    if (wasOn === undefined || state === 'starting') return
    // The person opened something else: what runs from now on is theirs.
    if (profile() !== DEFAULT_PROFILE && (state === 'started' || state === 'stopping')) state = 'resting'
    if (state === 'stopping') return

    const turnedOn = on() && !wasOn
    wasOn = on()
    if (state === 'started') {
      if (!wasOn && shown() !== 'computer') void stop()
    } else if (turnedOn || appOpen()) wait()
  }

  function wait() {
    callOffAll()
    state = 'waiting'
    waitingSince = clock.now()
    for (const ms of TRY_AT_MS) later(ms, start)
  }

  async function start() {
    if (state === 'waiting' && appOpen()) return wait()
    if (state !== 'waiting' || !cloudHome() || comingHome() || !on() || shown() !== 'cloud' || !ownCopy()) return
    if (!holdsBots(profileDir(dataDir(), DEFAULT_PROFILE))) return
    state = 'starting'
    const started = await open(DEFAULT_PROFILE, { background: true }).catch(
      failed("this computer's workspace did not start"),
    )
    state = started ? 'started' : 'waiting'
    if (started) log("together: this computer's workspace started in the background")
    decide()
  }

  async function stop() {
    state = 'stopping'
    const stopped = await leaveWhenIdle()
    if (stopped) log("together: off, so this computer's workspace stopped and the frozen copy runs again")
    if (state === 'stopping') state = stopped ? 'resting' : 'started'
    // One that couldn't stop is tried again with the next news, and not at once.
    if (on()) decide()
  }

  /** True once the frozen copy runs again. */
  async function leaveWhenIdle(): Promise<boolean> {
    const mayStop = () => state === 'stopping' && !on() && shown() !== 'computer'
    for (let asked = 1; mayStop(); asked += 1) {
      await endLink().catch(failed('the link did not end before the workspace stopped'))
      if (!mayStop()) return false
      if (!(await busy().catch(() => true))) return mayStop() && leave({ background: true }).catch(() => false)
      if (asked === BUSY_TRIES) {
        log("together: this computer's workspace keeps working; it stops at the next launch")
        return false
      }
      await new Promise<void>((done) => later(BUSY_RETRY_MS, done))
    }
    return false
  }

  return {
    /** The launch has opened its first window. */
    start() {
      wasOn = on()
      wait()
    },
    /** The window's page came to rest. */
    settled() {
      const waited = clock.now() - waitingSince
      if (waited >= TRIES_MS.from && waited <= TRIES_MS.to) void start()
    },
    /** The switch may have changed, or the workspace that runs. */
    changed: decide,
    close: callOffAll,
  }
}
