import type { Page } from '../../../platform/pages.ts'
import type { Power } from '../../../platform/power.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import type { KnownServers } from './known-servers.ts'
import { changesWithNetwork } from './server-address.ts'

/** The network is there some seconds after the person. Who isn't there by then may be away for hours. */
const [SOON_MS, SOON_LOOKS, LATER_MS] = [1_000, 30, 15_000]

/**
 * A computer that slept may wake in another network, or changes it while it runs, as when a VPN ends: there, somebody else
 * has the address of the server on screen. Its page would go on by itself, with the person's sign-in: so it reaches nobody
 * before the same server answers.
 */
export function holdPageOnTheMove(
  page: Pick<Page, 'url' | 'keepFrom' | 'run' | 'on'>,
  {
    power,
    servers,
    clock = realClock,
  }: { power: Power; servers: Pick<KnownServers, 'stranger' | 'arrived'>; clock?: Clock },
) {
  let held: string | undefined
  let isAsleep = false
  let moves = 0
  let hasFailed = false
  let unhear: (() => void) | undefined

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
    moves += 1
    const latest = moves
    for (let looks = 1; held && latest === moves && (await servers.stranger(held)); looks += 1)
      await wait(clock, looks < SOON_LOOKS ? SOON_MS : LATER_MS)
    if (latest !== moves || isAsleep) return
    if (held) keepFrom(undefined)
    // What it listens to has ended without a word if it came to the address that this computer had.
    page.run(`dispatchEvent(new Event('online'))`).catch(() => {})
  }
  /** Only while it matters: the system is asked by a program of its own. */
  function hear(matters: boolean) {
    if (matters) unhear ??= power.onMove(letGo)
    else unhear = unhear?.() as undefined
  }

  const offs = [
    power.on('suspend', () => {
      isAsleep = true
      hold()
    }),
    power.on('resume', () => {
      isAsleep = false
      void letGo()
    }),
  ]
  page.on('started', ({ frame, inPlace }) => {
    if (frame.main && !inPlace) hasFailed = false
  })
  page.on('failed', ({ main }) => {
    hasFailed ||= main
  })
  page.on('navigated', ({ url }) => {
    // Only now: whatever else the page loads later can be asked of somebody else. Nor does an error page come from there.
    if (!hasFailed) void servers.arrived(url)
    const origin = originOf(url)
    hear(changesWithNetwork(origin))
    // The person went elsewhere, and may come back.
    if (held && origin !== held) keepFrom(undefined)
  })
  page.on('destroyed', () => {
    // Nobody is left to go on, whatever a look under way may find.
    moves += 1
    held = undefined
    hear(false)
    for (const off of offs) off()
  })
}

const originOf = (url: string) => URL.parse(url)?.origin ?? ''
