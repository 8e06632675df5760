import type { AreaAnswers } from '../pages/senders/channel-rows.ts'
import type { PhoneLink } from './link.ts'
import type { createPairing } from './pairing.ts'
import type { WaysIn } from './ways-in.ts'

interface Opened {
  readonly link: PhoneLink
  readonly pairing: ReturnType<typeof createPairing>
  readonly ways: WaysIn
}

/** What Settings ask of the phone link. Each answers how that stands afterwards. */
export const linkChannels: AreaAnswers<Opened> = {
  'companion:state': ({ link }) => link.state(),
  'companion:start': ({ link }, routes) => link.start(Array.isArray(routes) ? routes : undefined),
  'companion:stop'({ link, ways }) {
    ways.calledOff()
    return link.stop()
  },
  'companion:keep-awake'({ link }, on) {
    link.settings.keepAwake(Boolean(on))
    return link.state()
  },
  'companion:route': ({ ways }, way, on) => ways.turn(way, on === true),
  'companion:tailscale': ({ ways }, on) => ways.turn('tailscale', on === true),
  'companion:tailscale-computers': ({ ways }, on) => ways.turnComputers(on === true),
  'companion:refresh-tailscale': ({ ways }) => ways.checkAgain(),
  'companion:notice-dismiss': ({ ways }, way) => ways.dismissNotice(way),
  'companion:pairing': ({ pairing }, open, expected) => pairing.open(Boolean(open), expected),
  'companion:pairing-renew': ({ pairing }) => pairing.renew(),
  'companion:revoke': ({ pairing }, id) => pairing.remove(id),
  'companion:routes': ({ pairing }, id, routes) => pairing.limit(id, routes === 'local' ? 'local' : 'any'),
  'companion:cloud-desktop': ({ pairing }, id, allowed) => pairing.allowCloudDesktop(id, Boolean(allowed)),
  'companion:browser-control': ({ pairing }, id, allowed) => pairing.allowBrowserControl(id, Boolean(allowed)),
}
