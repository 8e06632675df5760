import type { Page } from '../../../platform/pages.ts'
import type { Power } from '../../../platform/power.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import type { KnownServers } from './known-servers.ts'
import { changesWithNetwork } from './server-address.ts'

/** The network is there some seconds after the person. Who isn't there by then may be away for hours. */
const [SOON_MS, SOON_LOOKS, LATER_MS] = [1_000, 30, 15_000]

/**
 * A computer that slept may wake in another network, where somebody else has the address of the server on screen. Its page
 * would go on there by itself, with the person's sign-in: so it reaches nobody before the same server answers.
 */
export function holdPageAfterSleep(
  page: Pick<Page, 'url' | 'keepFrom' | 'on'>,
  { power, servers, clock = realClock }: { power: Power; servers: Pick<KnownServers, 'stranger'>; clock?: Clock },
) {
  let held: string | undefined
  let sleeps = 0

  function hold() {
    const origin = originOf(page.url())
    if (changesWithNetwork(origin)) keepFrom(origin)
  }
  function keepFrom(origin: string | undefined) {
    held = origin
    page.keepFrom(origin)
  }
  async function letGo() {
    hold()
    sleeps += 1
    const latest = sleeps
    for (let looks = 1; held && latest === sleeps && (await servers.stranger(held)); looks += 1)
      await wait(clock, looks < SOON_LOOKS ? SOON_MS : LATER_MS)
    if (held && latest === sleeps) keepFrom(undefined)
  }

  const offs = [power.on('suspend', hold), power.on('resume', letGo)]
  // The person went elsewhere, and may come back.
  page.on('navigated', ({ url }) => held && originOf(url) !== held && keepFrom(undefined))
  page.on('destroyed', () => {
    held = undefined
    for (const off of offs) off()
  })
}

const originOf = (url: string) => URL.parse(url)?.origin ?? ''
