import { type Clock, isWithin, realClock } from '../../ground/clock.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'

const COUNTS_MS = 10 * 60_000
const SCHEME = /^[a-z][a-z\d+.-]*:\/\//i

/** The person adds a server that is to use this computer. Only the address that they typed last is meant. */
export function createWish(clock: Clock = realClock) {
  let wish: { readonly host: string; readonly at: number } | undefined

  const isFor = ({ origin }: RemoteEntry) =>
    wish?.host === new URL(origin).hostname && isWithin(COUNTS_MS, wish.at, clock.now())

  return {
    /** Answers whether that is an address. */
    make(address: string, on: boolean): boolean {
      const host = URL.parse(SCHEME.test(address) ? address : `https://${address}`)?.hostname
      if (!host) return false
      wish = on ? { host, at: clock.now() } : undefined
      return true
    },
    isFor,
    /** It counts once. */
    take(place: RemoteEntry): boolean {
      const isMeant = isFor(place)
      if (isMeant) wish = undefined
      return isMeant
    },
  }
}
export type Wish = ReturnType<typeof createWish>
