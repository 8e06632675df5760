import { type Clock, dayClock, every } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import type { Sending } from '../../ground/requests.ts'
import type { ForegroundWatcher } from './foreground-watcher.ts'
import { createLearningService } from './learning-service.ts'
import { cutError, type ObservationState, readState, todayInMinutes, toSave, withTaken } from './observation-state.ts'
import { type DesktopEvent, SAMPLE_MS, type Shares } from './observed-window.ts'
import { createWindowInProgress } from './window-in-progress.ts'

const IDLE_AFTER_S = 60
const MAX_QUEUE = 6

/** How it stands, for this computer's own page. */
interface ObservationView extends Pick<ObservationState, 'enabled' | 'paused' | 'lastSentAt' | 'lastError'> {
  /** Whether there is a server of this computer's own to tell. */
  readonly available: boolean
  readonly systemPaused: boolean
  /** Whether programs can be told apart here. */
  readonly foregroundApps: boolean
  /** Windows that nobody took yet. */
  readonly pending: number
  readonly today: { readonly windows: number; readonly activeMinutes: number; readonly categories: Shares }
}

/**
 * Tells the person's learning service when they work and at what kind of thing, once they want that: in windows of ten
 * minutes, by numbers alone. Until then nothing is looked at and nothing runs.
 */
export function createRoutineObservation({
  file,
  idleSeconds,
  foreground,
  request,
  available,
  changed,
  clock = dayClock,
  log,
}: {
  file: JsonFile
  /** Since the person last touched this computer; nothing when it can't be told. */
  idleSeconds: () => number | undefined
  foreground: ForegroundWatcher
  /** Asks this computer's own server. */
  request: (route: string, init: Partial<Sending>) => Promise<Response>
  /** Whether this app has a server of its own to tell. */
  available: () => boolean
  changed: (view: ObservationView) => void
  clock?: Clock
  log: Log
}) {
  const service = createLearningService(request)
  let state = readState(file)
  /** The screen is locked, or the computer asleep. */
  const systemPauses = new Set<string>()
  let endSampling: (() => void) | undefined
  /** Until when the person was observed; nothing while they aren't. */
  let seenUntil: number | undefined
  let waiting: readonly DesktopEvent[] = []
  let sending: Promise<void> | undefined
  /** Ends what is under way once the person turns this off. */
  let off = new AbortController()

  const inProgress = createWindowInProgress((event) => {
    if (event) waiting = [...waiting, event].slice(-MAX_QUEUE)
    if (waiting.length) void sendWaiting()
    else if (state.paused) void askWhetherItListens(off)
  })

  function sample() {
    const now = clock.now()
    if (seenUntil !== undefined) {
      // Nobody knows what was in a longer gap.
      const from = Math.max(seenUntil, now - 2 * SAMPLE_MS)
      seenUntil = now
      inProgress.observe(from, now, isAway() ? undefined : (foreground.category() ?? 'outro'))
    }
    inProgress.roll(now)
  }

  function isAway(): boolean {
    try {
      return (idleSeconds() ?? 0) >= IDLE_AFTER_S
    } catch {
      return false
    }
  }

  /** Observes for as long as the person, the learning service and the system let it. */
  function follow() {
    const isWanted = endSampling !== undefined && !state.paused && !systemPauses.size
    if (isWanted === (seenUntil !== undefined)) return
    seenUntil = isWanted ? clock.now() : undefined
    if (isWanted) foreground.start()
    else foreground.stop()
  }

  function begin() {
    if (endSampling) return
    endSampling = every(clock, SAMPLE_MS, sample)
    log('routine observation: on')
    follow()
  }

  function halt() {
    endSampling?.()
    endSampling = undefined
    follow()
    inProgress.drop()
  }

  function update(change: Partial<ObservationState>) {
    state = { ...state, ...change }
    follow()
    file.write(toSave(state))
    changed(view())
  }

  function sendWaiting(): Promise<void> {
    if (sending) return sending
    const own = sendAll(off).finally(() => {
      if (sending === own) sending = undefined
    })
    sending = own
    return own
  }

  async function sendAll({ signal }: AbortController) {
    for (let event = waiting[0]; event; event = waiting[0]) {
      const offered = await service.offer(event, signal)
      if (signal.aborted) return
      const { outcome } = offered
      if (outcome === 'taken' || outcome === 'refused') waiting = waiting.filter((one) => one !== event)
      if (outcome === 'taken') taken(event)
      else if (outcome === 'unwanted') unwanted(offered.message)
      else update({ lastError: cutError(offered.message) })
      if (outcome === 'stays' || outcome === 'unwanted') return
    }
  }

  function taken(event: DesktopEvent) {
    const now = clock.now()
    listens({ lastSentAt: now, today: withTaken(state.today, event, now) })
  }

  function listens(more: Partial<ObservationState> = {}) {
    if (state.paused) log('routine observation: Ostrevin takes windows again')
    update({ ...more, paused: false, lastError: undefined })
  }

  function unwanted(message: string) {
    if (!state.paused) {
      inProgress.drop()
      log('routine observation: paused by Ostrevin (consent off or observation paused)')
    }
    update({ paused: true, lastError: cutError(message) })
  }

  /** Where nothing waits to be offered again, as after a new start. */
  async function askWhetherItListens({ signal }: AbortController) {
    if ((await service.isListening(signal)) && !signal.aborted && state.paused) listens()
  }

  function view(): ObservationView {
    const { enabled, paused, lastSentAt, lastError, today } = state
    return {
      available: available(),
      enabled,
      paused,
      systemPaused: systemPauses.size > 0,
      foregroundApps: foreground.supported(),
      pending: waiting.length,
      ...(lastSentAt !== undefined && { lastSentAt }),
      ...(lastError && { lastError }),
      today: todayInMinutes(today, clock.now()),
    }
  }

  return {
    state: view,
    start() {
      if (state.enabled && available()) begin()
    },
    /** The choice stays as it is. */
    stop: halt,
    /** On again while it is on means "try now". */
    async set(enabled: boolean): Promise<ObservationView> {
      if (enabled) {
        if (!available()) throw new Error("Routine observation needs this computer's own server.")
        update({ enabled, paused: false, lastError: undefined })
        begin()
        if (waiting.length) await sendWaiting()
      } else {
        off.abort()
        off = new AbortController()
        sending = undefined
        waiting = []
        halt()
        log('routine observation: off')
        update({ enabled, paused: false, lastError: undefined })
      }
      return view()
    },
    suspend(reason: string) {
      systemPauses.add(reason)
      follow()
      changed(view())
    },
    resume(reason: string) {
      if (!systemPauses.delete(reason) || systemPauses.size) return
      // A window may have ended meanwhile.
      if (endSampling) sample()
      follow()
      changed(view())
    },
  }
}
