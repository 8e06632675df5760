import { type Clock, dayClock, isWithin } from '../../ground/clock.ts'
import type { CloudPower } from './machine.ts'

/** Longer than a Cloud that is about to sleep says so: a sleep that never comes holds nobody back for good. */
export const ASLEEP_HOLD_MS = 150_000
/** A Cloud says for two minutes that it is going to sleep: the service's word that it is awake is good for less. */
const AWAKE_WORD_MS = 90_000
const SIGNED_IN_MS = 5_000
/** A machine that was stopped takes some 20 s to answer. */
const WAKING_SIGNED_IN_MS = 30_000
const WAKING_SHOWN_AFTER_MS = 1_500

/** No failure to tell anybody of: the Cloud sleeps, and nobody needs it. */
export class CloudAsleepError extends Error {
  override readonly name = 'CloudAsleepError'
  constructor() {
    super('My Cloud is asleep.')
  }
}

/** A Cloud's own word that it is going to sleep. Any other refusal is an ordinary failure. */
export const asleepAnswer = (answer: Pick<Response, 'status' | 'headers'> | undefined): boolean =>
  answer?.status === 503 && answer.headers?.get('x-kiv-cloud-power') === 'asleep'

/** Whether a question can't wake a Cloud, by the service's last word. One that never sleeps has no power there. */
export function surelyAwake(
  power: Pick<CloudPower, 'state'> | undefined,
  { verifiedAt, now }: { verifiedAt: number | undefined; now: number },
): boolean {
  if (verifiedAt === undefined) return false
  return !power || (power.state === 'awake' && isWithin(AWAKE_WORD_MS, verifiedAt, now))
}

export type CloudPowerGate = ReturnType<typeof createCloudPowerGate>

/**
 * Says whether background work may call one Cloud now: whatever reaches a Cloud that sleeps wakes it. What is held open
 * there ends as it falls asleep, and what waits goes on once it is awake.
 */
export function createCloudPowerGate({
  power = () => undefined,
  wanted = () => true,
  clock = dayClock,
}: {
  /** The hosted service's last word. */
  power?: () => CloudPower | undefined
  /** Whether any background work wants this Cloud now. */
  wanted?: () => boolean
  clock?: Clock
} = {}) {
  let held: { readonly at: number; readonly since: number | undefined; readonly off: () => void } | undefined
  let nap = new AbortController()
  const waiting = new Set<() => void>()

  function endHold() {
    held?.off()
    held = undefined
  }

  function asleep(): boolean {
    const word = power()
    if (held) {
      const awakeSince = word && word.state !== 'asleep' && word.since !== held.since
      if (awakeSince || !isWithin(ASLEEP_HOLD_MS, held.at, clock.now())) {
        endHold()
        // Whoever waits goes on, however the end was noticed.
        clock.after(0, changed)
      }
    }
    return held !== undefined || word?.state === 'asleep'
  }

  function changed() {
    if (asleep()) {
      if (!nap.signal.aborted) nap.abort(new CloudAsleepError())
      return
    }
    if (nap.signal.aborted) nap = new AbortController()
    for (const goOn of [...waiting]) goOn()
  }

  return {
    asleep,
    /** The service's word may be another one now. */
    changed,
    /** Whether something waits for the Cloud to wake. */
    awaiting: () => asleep() && wanted(),
    /** Ends what is held open at the Cloud as it falls asleep. */
    signal: () => nap.signal,
    /** The Cloud said that it is going to sleep. Saying so again doesn't lengthen the hold. */
    hold() {
      held ??= { at: clock.now(), since: power()?.since, off: clock.after(ASLEEP_HOLD_MS, changed) }
      changed()
    },
    /** The person opened it, or it proved to be awake. */
    woke() {
      endHold()
      changed()
    },
    /** Settles once the Cloud is awake, or when the caller has enough of waiting. Never fails. */
    wait(caller?: AbortSignal): Promise<void> {
      if (caller?.aborted || !asleep()) return Promise.resolve()
      return new Promise((done) => {
        const goOn = () => {
          waiting.delete(goOn)
          caller?.removeEventListener('abort', goOn)
          done()
        }
        waiting.add(goOn)
        caller?.addEventListener('abort', goOn)
      })
    },
  }
}

/** Asks whether the window is signed in at My Cloud, which is woken first and given time where it sleeps. */
export async function openSleepingCloud<Session>({
  power,
  wake,
  signedIn,
  waking = () => {},
  clock = dayClock,
}: {
  power: Pick<CloudPower, 'state'> | undefined
  wake: () => Promise<unknown>
  signedIn: (limitMs: number) => Promise<Session>
  /** The person is told only of a wake that takes a moment. */
  waking?: (on: boolean) => void
  clock?: Clock
}): Promise<Session> {
  if (!power || power.state === 'awake') return signedIn(SIGNED_IN_MS)
  let shown = false
  const off = clock.after(WAKING_SHOWN_AFTER_MS, () => {
    shown = true
    waking(true)
  })
  try {
    // The service may be out of reach; then the Cloud wakes by being asked.
    await wake().catch(() => {})
    return await signedIn(WAKING_SIGNED_IN_MS)
  } finally {
    off()
    if (shown) waking(false)
  }
}
