import type { Log } from '../../ground/log.ts'
import { succeeds } from '../../ground/steps.ts'
import type { QuietRecord } from './quiet-record.ts'
import type { QuietSignals } from './quiet-signals.ts'
import type { UpdaterCoordinator } from './updater-coordinator.ts'

/** Whoever hasn't touched the computer for so long is away. */
const AWAY_MS = 600_000
/** With the window out of sight for so long, a short pause will do. */
const OUT_OF_SIGHT_MS = 120_000
const QUIET_MS = 30_000
const QUIET_TRIES = 3

/** Why nobody would notice that the app closes and opens again. Nothing while the person is here. */
export function awayNow({ locked, idleMs, outOfSightMs }: { locked: boolean; idleMs: number; outOfSightMs: number }) {
  if (locked) return 'locked'
  if (idleMs >= AWAY_MS) return 'away'
  return outOfSightMs >= OUT_OF_SIGHT_MS && idleMs >= QUIET_MS ? 'out of sight' : undefined
}

/** Installs a downloaded release while nobody is here and nothing is at work. */
export function createQuietInstall({
  updater,
  signals,
  record,
  now = Date.now,
  log,
}: {
  updater: Pick<UpdaterCoordinator, 'installable' | 'install'>
  signals: QuietSignals
  record: QuietRecord
  now?: () => number
  log: Log
}) {
  let unseenSince: number | undefined
  let looking: Promise<boolean> | undefined
  let isHolding = false
  const promises = (version: string | undefined) => version !== undefined && record.triesOf(version) < QUIET_TRIES

  /** The version that may go now, for all that this computer knows by itself. */
  function ready(): string | undefined {
    const version = updater.installable()
    if (!version || !promises(version)) return undefined
    try {
      const time = now()
      unseenSince = signals.shown() ? undefined : Math.min(unseenSince ?? time, time)
      const typedAgo = time - signals.typedAt()
      // A key of the future was typed before somebody set the clock back.
      if (typedAgo >= 0 && typedAgo < QUIET_MS) return undefined
      const outOfSightMs = time - (unseenSince ?? time)
      const isAway = awayNow({ locked: signals.locked(), idleMs: signals.idleMs(), outOfSightMs })
      return isAway && !signals.busy() ? version : undefined
    } catch {
      return undefined // Who can't tell may be here.
    }
  }

  async function begin(): Promise<boolean> {
    const version = ready()
    const isFree = () =>
      signals.work().then(
        (work) => work === undefined,
        () => false,
      )
    // The person may have come back while the servers answered.
    if (!version || !(await isFree()) || ready() !== version) return false
    if (!(await signals.hold().catch(() => false))) return false
    isHolding = true
    // A newer release may have begun to take its place.
    if (updater.installable() !== version) {
      await letGo()
      return false
    }
    record.begin(version, unseenSince === undefined)
    log(`installing ${version} by itself at a quiet moment`)
    void updater.install()
    return true
  }

  async function letGo() {
    if (!isHolding) return
    isHolding = false
    await succeeds(signals.release())
  }

  return {
    promises,
    /** Answers whether an install has begun. */
    look(): Promise<boolean> {
      looking ??= begin().finally(() => {
        looking = undefined
      })
      return looking
    },
    /** The install that had begun didn't work. */
    failed() {
      record.failed()
      void letGo()
    },
  }
}
export type QuietInstall = ReturnType<typeof createQuietInstall>
