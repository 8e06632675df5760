import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { openOwnerSession } from '../../desktop/cloud/sessions/owner-session.ts'
import { englishText } from '../../desktop/ground/words/native-text.ts'
import { emptyResult } from '../../desktop/moves/cloud-send/outcome.ts'
import type { Pass, SourceBot } from '../../desktop/moves/cloud-send/pass.ts'
import { createSendRecords } from '../../desktop/moves/cloud-send/send-records.ts'
import { createSource } from '../../desktop/moves/cloud-send/source.ts'
import type { RunningPlace } from '../../server/machine.ts'
import { openWorld, type World } from '../../server/world.ts'
import { createMadeUpClock } from './made-up-clock.ts'

/** Two places in one process and one pass from the first to the second, for a carrier by itself. */
export async function passBetween(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'pass-'))
  const clock = createMadeUpClock()
  const world = await openWorld({ home, clock, sockets: false })
  t.after(async () => {
    await world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const from = await world.server({ name: 'Here' })
  const to = await world.cloud({ name: 'My Cloud' })
  const here = await ownerAt(world, from)
  const there = await ownerAt(world, to)
  const records = createSendRecords({
    path: join(home, 'cloud-send.json'),
    log: (line) => t.diagnostic(line),
    now: clock.now,
  })
  const record = records.cloud(to.origin)

  return {
    world,
    clock,
    from,
    to,
    here,
    there,
    record,
    async pass(given: Partial<Pass> = {}): Promise<Pass & { readonly steps: (number | undefined)[][] }> {
      const bots = async () => {
        const { body } = await here.call('GET', '/api/bots?messages=0')
        return new Map((body as { bots: SourceBot[] }).bots.map((bot) => [bot.id, bot]))
      }
      const theirs = (await there.call('GET', '/api/bots?messages=0')).body as { bots: SourceBot[] }
      const botsThere = new Set(theirs.bots.map(({ id }) => id))
      const steps: (number | undefined)[][] = []
      return {
        source: createSource({
          ask: (route, { method }) => here.fetch(route, { method }),
          secret: async (what) => from.answerPrivately(what),
        }),
        session: there,
        record,
        result: emptyResult(),
        move: true,
        ownMove: true,
        final: false,
        files: true,
        computer: 'PC',
        here: new Map(),
        there: new Map(),
        planned: new Map(),
        botsThere,
        bots,
        movedBots: async () => [...(await bots()).values()].filter(({ id }) => botsThere.has(id)),
        scoped: (route) => route,
        begin() {},
        making() {},
        made() {},
        done() {},
        progress: (...step) => void steps.push(step),
        t: englishText.t,
        steps,
        ...given,
      }
    },
  }
}

/** Signs in at a place as its owner. */
export const ownerAt = ({ fetch, clock }: Pick<World, 'fetch' | 'clock'>, { origin, admit }: RunningPlace) =>
  openOwnerSession({ origin, grant: async () => ({ origin, code: admit() }) }, { fetch, clock })
