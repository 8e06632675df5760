import { type Clock, every, realClock } from '../ground/clock.ts'
import type { Log } from '../ground/log.ts'
import type { CompanionState } from './companion/state.ts'
import type { PhoneLink } from './link.ts'
import type { LinkPart } from './link-parts.ts'

const LOOK_MS = 60_000
/** For a phone to arrive, after the person has last had to do with it. */
const GRACE_MS = 180_000

/** Ends a companion that has nobody to serve. The ways in stay as they are: it is back as soon as a phone is paired. */
export function createIdleSleep({
  link,
  clock = realClock,
  log,
}: {
  link: () => Pick<PhoneLink, 'state' | 'usedAt' | 'sleep'>
  clock?: Clock
  log: Log
}): LinkPart {
  const isInUse = () => clock.now() - link().usedAt() < GRACE_MS
  let callOff = () => {}

  async function look() {
    if (isInUse()) return
    const state = await link()
      .state()
      .catch(() => undefined)
    // A code may have been opened meanwhile.
    if (!state || !isEmpty(state) || isInUse()) return
    log('phone link: nothing paired and no code open; sleeping')
    await link().sleep()
  }

  return {
    name: 'idle phone link',
    started() {
      callOff = every(clock, LOOK_MS, look)
    },
    stopped: () => callOff(),
  }
}

/** Whether it is sure that nobody needs the companion. */
const isEmpty = ({ enabled, error, devicesUnreadable, devices, pairing }: CompanionState) =>
  enabled && !error && !devicesUnreadable && devices?.length === 0 && !pairing
