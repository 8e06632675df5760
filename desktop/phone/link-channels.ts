import type { Row } from '../pages/senders/channel-rows.ts'
import type { Guard } from '../pages/senders/local-origin.ts'
import type { PhoneLink } from './link.ts'
import type { createPairing } from './pairing.ts'
import type { WaysIn } from './ways-in.ts'

/** What Settings ask of the phone link. Each answers how that stands afterwards. */
export function linkChannels(
  guard: Guard,
  open: () => Promise<{
    readonly link: PhoneLink
    readonly pairing: ReturnType<typeof createPairing>
    readonly ways: WaysIn
  }>,
): readonly Row[] {
  type Opened = Awaited<ReturnType<typeof open>>
  const answers: Readonly<Record<string, (opened: Opened, ...given: readonly unknown[]) => unknown>> = {
    state: ({ link }) => link.state(),
    start: ({ link }, routes) => link.start(Array.isArray(routes) ? routes : undefined),
    stop({ link, ways }) {
      ways.calledOff()
      return link.stop()
    },
    'keep-awake'({ link }, on) {
      link.settings.keepAwake(Boolean(on))
      return link.state()
    },
    route: ({ ways }, way, on) => ways.turn(way, on === true),
    tailscale: ({ ways }, on) => ways.turn('tailscale', on === true),
    'tailscale-computers': ({ ways }, on) => ways.turnComputers(on === true),
    'refresh-tailscale': ({ ways }) => ways.checkAgain(),
    'notice-dismiss': ({ ways }, way) => ways.dismissNotice(way),
    pairing: ({ pairing }, open, expected) => pairing.open(Boolean(open), expected),
    'pairing-renew': ({ pairing }) => pairing.renew(),
    revoke: ({ pairing }, id) => pairing.remove(id),
    routes: ({ pairing }, id, routes) => pairing.limit(id, routes === 'local' ? 'local' : 'any'),
    'cloud-desktop': ({ pairing }, id, allowed) => pairing.allowCloudDesktop(id, Boolean(allowed)),
    'browser-control': ({ pairing }, id, allowed) => pairing.allowBrowserControl(id, Boolean(allowed)),
  }
  return Object.entries(answers).map(([name, answer]) => ({
    channel: `companion:${name}`,
    guard,
    answer: async (_from, ...given) => answer(await open(), ...given),
  }))
}
