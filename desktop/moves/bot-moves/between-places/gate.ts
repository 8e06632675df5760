import type { Clock } from '../../../ground/clock.ts'

/** Neither a silence nor a refusal: a send that waited it out would ask again. */
export const calledOff = () => Object.assign(new Error('The move was cancelled.'), { code: 'cancelled' })

type Ask<Init, Answer> = (to: string, init: Init) => Promise<Answer>

/** The move can be called off from elsewhere than where its run hears of it at once. */
const LOOK_MS = 1_000

/** What all requests of a run pass, so that the person's word ends them at once. */
export function createGate({
  cancelled,
  clock,
}: {
  /** Read anew before each request. */
  readonly cancelled: () => boolean
  readonly clock: Clock
}) {
  const end = new AbortController()
  function isCancelled() {
    try {
      return cancelled()
    } catch {
      // Nobody can tell now. The next request asks again, and fails if it must.
      return false
    }
  }
  const look = (): (() => void) =>
    clock.after(LOOK_MS, () => {
      if (isCancelled()) gate.end()
      else off = look()
    })

  const gate = {
    cancelled,
    assert() {
      if (cancelled()) throw calledOff()
    },
    end: () => end.abort(calledOff()),
    /** The run is over. */
    close: () => off(),
    through:
      <Init extends { signal?: AbortSignal | null }, Answer>(ask: Ask<Init, Answer>): Ask<Init, Answer> =>
      async (to, init) => {
        gate.assert()
        const signal = init?.signal ? AbortSignal.any([init.signal, end.signal]) : end.signal
        try {
          return await ask(to, { ...init, signal })
        } catch (error) {
          gate.assert()
          throw error
        }
      },
    /** Every wait is over at once, too. */
    clock: {
      now: clock.now,
      after(ms, run) {
        if (end.signal.aborted) {
          run()
          return () => {}
        }
        const off = clock.after(ms, () => {
          end.signal.removeEventListener('abort', now)
          run()
        })
        const now = () => {
          off()
          run()
        }
        end.signal.addEventListener('abort', now, { once: true })
        return () => {
          off()
          end.signal.removeEventListener('abort', now)
        }
      },
    } satisfies Clock,
  }
  let off = look()
  return gate
}
export type Gate = ReturnType<typeof createGate>
