import type { Fetch } from './requests.ts'

/** Requests that carry the window's cookies. All of them go through here, so that a change of account can end them. */
export function createCookieRequests(fetch: Fetch) {
  const running = new Set<Promise<unknown>>()
  let ending = new AbortController()
  /** What new requests wait for. */
  let held: Promise<unknown> = Promise.resolve()

  return {
    fetch: (async (url, init) => {
      for (let seen: typeof held | undefined; seen !== held; ) {
        seen = held
        await held
      }
      const signal = init.signal ? AbortSignal.any([init.signal, ending.signal]) : ending.signal
      const asked = fetch(url, { ...init, signal })
      running.add(asked)
      try {
        return await asked
      } finally {
        running.delete(asked)
      }
    }) satisfies Fetch,
    /** Aborted as the cookies change, for whoever signs in: a code that was asked for before is another account's. */
    untilChange: () => ending.signal,
    /**
     * Ends all that are under way and changes the cookies while there is none: each answer may set its cookies anew,
     * and one that came later would bring back what was just cleared.
     */
    whileNone<Result>(change: () => Promise<Result>): Promise<Result> {
      ending.abort(new DOMException('the window signs out', 'AbortError'))
      ending = new AbortController()
      const changed = Promise.allSettled([held, ...running]).then(change)
      held = changed.catch(() => {})
      return changed
    },
  }
}
export type CookieRequests = ReturnType<typeof createCookieRequests>
