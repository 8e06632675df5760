import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import type { OwnerSession } from '../../desktop/cloud/sessions/owner-session.ts'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import { createCloudSend } from '../../desktop/moves/cloud-send/cloud-send.ts'
import type { Carriers } from '../../desktop/moves/cloud-send/pass.ts'
import { openPasses } from '../../desktop/moves/cloud-send/passes.ts'
import { createSendRecords, type RecordFiles, realFiles } from '../../desktop/moves/cloud-send/send-records.ts'
import type { RunningPlace } from '../../server/machine.ts'
import { openWorld, type World } from '../../server/world.ts'
import { type Blade, createBlade } from './cuts.ts'
import { createMadeUpClock } from './made-up-clock.ts'
import { ownerAt } from './pass-between.ts'
import { takeShortcuts } from './shortcuts.ts'

type Given = Partial<Parameters<typeof createCloudSend>[0]> & {
  readonly open?: () => Promise<OwnerSession>
  readonly asleep?: () => boolean
  /** Ends the app at one of its requests or writes. */
  readonly blade?: Blade
}

/** Two places in one process, and all that it takes to send from the first to the second, over and over. */
export async function sendBetween(t: TestContext, carriers: Carriers) {
  const home = mkdtempSync(join(tmpdir(), 'send-'))
  const two = await openTwoPlaces(home, carriers)
  t.after(async () => {
    await two.world.close()
    rmSync(home, { recursive: true, force: true })
  })
  return two
}

/** The same in a folder that may know them already. */
export async function openTwoPlaces(
  home: string,
  carriers: Carriers,
  openTo = (world: World): Promise<RunningPlace> => world.cloud({ name: 'My Cloud' }),
) {
  takeShortcuts()
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  const from = await world.server({ name: 'Here' })
  const to = await openTo(world)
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
    start: (given: Given = {}) => startSend({ world, from, to, carriers, file, ...given }),
  }
}

async function startSend({
  world,
  from,
  to,
  file,
  open = () => ownerAt(world, to),
  asleep = () => false,
  blade = createBlade(),
  ...given
}: {
  readonly world: World
  readonly from: RunningPlace
  readonly to: RunningPlace
  readonly file: string
  readonly carriers: Carriers
} & Given) {
  const here = await ownerAt(world, from)
  const page = await ownerAt(world, to)
  const files = under(blade)
  const passes = jsonFile(join(from.dataDir, 'passes.json'))
  return createCloudSend({
    source: {
      ask: (route, { method }) => blade.request(`${method} ${route} here`, () => here.fetch(route, { method })),
      // Only when it is told to let go of something, something changes.
      secret: (what) =>
        blade.request(`${what.kind.endsWith('release') ? 'ASK' : 'GET'} ${what.kind}`, async () =>
          from.answerPrivately(what),
        ),
      passes: openPasses({ ...passes, write: (value) => blade.write('passes', () => passes.write(value)) }),
    },
    cloud: {
      origin: () => to.origin,
      asleep,
      read: (route) => page.call('GET', route),
      open: async () => cutSession(await open(), blade),
    },
    records: createSendRecords({ path: file, log() {}, now: world.clock.now, files }),
    now: world.clock.now,
    blips: [],
    ...given,
  })
}

/** The same session, in a program that may be cut off. */
export const cutSession = (session: OwnerSession, blade: Blade): OwnerSession => ({
  ...session,
  call: (method, route, ...rest) => blade.request(`${method} ${route}`, () => session.call(method, route, ...rest)),
  upload: (route, ...rest) => blade.request(`POST ${route}`, () => session.upload(route, ...rest)),
  fetch: (route, init) => blade.request(`${init?.method ?? 'GET'} ${route}`, () => session.fetch(route, init)),
})

export const under = (blade: Blade): RecordFiles => ({
  write: (path, text, how) => blade.write(`write ${text.trim().slice(0, 60)}`, () => realFiles.write(path, text, how)),
  replace: (path, text) => blade.write('fold', () => realFiles.replace(path, text)),
  remove: (path) => blade.write('remove', () => realFiles.remove(path)),
})
