import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { createCloudSend } from '../../desktop/moves/cloud-send/cloud-send.ts'
import type { Carriers } from '../../desktop/moves/cloud-send/pass.ts'
import { createSendRecords } from '../../desktop/moves/cloud-send/send-records.ts'
import type { OwnerSession } from '../../desktop/moves/cloud-sessions/owner-session.ts'
import type { RunningPlace } from '../../server/machine.ts'
import { openWorld, type World } from '../../server/world.ts'
import { createMadeUpClock } from './made-up-clock.ts'
import { ownerAt } from './pass-between.ts'

/** Two places in one process, and all that it takes to send from the first to the second, over and over. */
export async function sendBetween(t: TestContext, carriers: Carriers) {
  const home = mkdtempSync(join(tmpdir(), 'send-'))
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  t.after(async () => {
    await world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const from = await world.server({ name: 'Here' })
  const to = await world.cloud({ name: 'My Cloud' })
  const file = join(home, 'cloud-send.json')
  return {
    world,
    clock,
    from,
    to,
    file,
    here: await ownerAt(world, from),
    there: await ownerAt(world, to),
    /** The app as it starts: it knows what its file says, and nothing else. */
    start: (given: Partial<Parameters<typeof createCloudSend>[0]> = {}) =>
      startSend({ world, from, to, carriers, file, ...given }),
  }
}

export async function startSend({
  world,
  from,
  to,
  file,
  open = () => ownerAt(world, to),
  ...given
}: {
  readonly world: World
  readonly from: RunningPlace
  readonly to: RunningPlace
  readonly file: string
  readonly carriers: Carriers
  readonly open?: () => Promise<OwnerSession>
} & Partial<Parameters<typeof createCloudSend>[0]>) {
  const here = await ownerAt(world, from)
  const page = await ownerAt(world, to)
  return createCloudSend({
    source: { ask: (route, init) => here.fetch(route, init), secret: async (what) => from.answerPrivately(what) },
    cloud: { origin: () => to.origin, asleep: () => false, read: (route) => page.call('GET', route), open },
    records: createSendRecords({ path: file, log() {}, now: world.clock.now }),
    now: world.clock.now,
    blips: [],
    ...given,
  })
}
