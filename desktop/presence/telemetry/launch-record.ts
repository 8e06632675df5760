import { type Clock, realClock } from '../../ground/clock.ts'
import type { LaunchTimes } from './launch-times.ts'

/** The page still draws the chat once its window shows. */
const SEND_AFTER_SHOWN_MS = 2_000
const RETRY_AFTER_MS = [10_000, 30_000, 90_000]
/** From then on a launch isn't watched any more, whether or not anybody has its record. */
const GIVE_UP_MS = 120_000

interface Needs {
  readonly times: LaunchTimes
  /** Of the launch, as this computer's server knows it. */
  readonly launchId: string
  readonly appVersion: string
  /** No window shows. */
  readonly hidden: boolean
  /** Posts it to this computer's server. Answers what that says. */
  readonly send: (part: object) => Promise<unknown>
  readonly clock?: Clock
}

/** Hands this computer's server how long the start took and where the time went, once the start is over. Never fails. */
export function createLaunchRecord({ times, launchId, appVersion, hidden, send, clock = realClock }: Needs) {
  const { marks, spans, work } = times
  let tries = 0
  let next: (() => void) | undefined
  let isOver = false
  const stopWaiting = clock.after(GIVE_UP_MS, end)

  const part = () => ({
    from: 'main',
    launchId,
    processStart: Math.round(performance.timeOrigin),
    appVersion,
    platform: process.platform,
    arch: process.arch,
    hidden,
    marks,
    spans,
    ...work.counts(),
  })

  function end() {
    if (isOver) return
    isOver = true
    next?.()
    stopWaiting()
    work.end()
  }

  async function hand() {
    tries += 1
    const answer = await send(part()).catch(() => undefined)
    const wait = RETRY_AFTER_MS[tries - 1]
    if (isOver) return
    if (Object(answer).complete === true || wait === undefined) end()
    else next = clock.after(wait, hand)
  }

  return {
    /** The window shows, or the server of a start that shows none is ready. Asked again, it changes nothing. */
    startIsOver() {
      if (!isOver) next ??= clock.after(SEND_AFTER_SHOWN_MS, hand)
    },
    end,
  }
}
