import assert from 'node:assert/strict'
import { test } from 'node:test'
import { settle } from '../../../test/support/made-up-clock.ts'
import { HOUR, MINUTE, madeUpMove, missing } from '../../../test/support/made-up-move.ts'
import type { OneHomeJournal } from './journal.ts'

const gap = missing({ files: ['notes.md'] as never })

/** A computer that came home as the person's only one. */
function homeAlone(more: Partial<OneHomeJournal> = {}) {
  const move = madeUpMove({ phase: 'back', kept: true, sole: true, ...more })
  move.files.keep.write({ v: 1, on: true })
  const home = move.start({}, { keepHere: async () => {} })
  return {
    ...move,
    home,
    async ask(...keys: string[]) {
      const answer = home.rejoin(keys)
      await settle()
      await settle()
      return answer
    },
    proofs: () => move.did().filter((one) => one === 'check').length,
  }
}

test('what My Cloud made comes here once it is proven that nothing here is lost by it', async () => {
  const { ask, home, journal, did, files, now } = homeAlone()
  assert.equal(home.rejoin(['routine:new']), 'under way')
  assert.equal(await ask('routine:new'), 'under way')
  assert.deepEqual(did(), ['mirror', 'check', 'open home'])
  assert.partialDeepStrictEqual(journal(), {
    phase: 'keeping',
    keptFrom: 'back',
    rejoin: true,
    rejoined: ['routine:new'],
    rejoins: [now()],
  })
  assert.equal(await ask('routine:other'), 'under way')

  files.journal.write({ ...journal(), phase: 'back', rejoin: undefined })
  const cases: [string, Partial<OneHomeJournal>, string[]][] = [
    ['known', { rejoined: ['routine:new'] }, ['routine:new']],
    ['known', {}, []],
    ['no', { sole: undefined }, ['routine:new']],
    ['no', { switchBack: { 'routine:r1': true } }, ['routine:new']],
    ['no', { cloud: { origin: 'https://former.example', account: 'ana' } }, ['routine:new']],
  ]
  for (const [answer, more, keys] of cases) assert.equal(await homeAlone(more).ask(...keys), answer)
})

test('while My Cloud lacks something, this computer sends it and checks less and less often', async () => {
  const { ask, ends, clock, now, journal, proofs, home, log } = homeAlone()
  ends.check = () => gap
  for (const wait of [MINUTE, 5 * MINUTE, 20 * MINUTE, 8 * HOUR]) {
    await ask('routine:new')
    assert.equal(proofs(), 1)
    await clock.pass(wait - 1)
    await ask('routine:new')
    assert.equal(proofs(), 0)
    await clock.pass(1)
  }
  assert.deepEqual([journal()?.behind?.tries, journal()?.behind?.stuck, home.away()], [4, true, true])
  assert.ok(log.at(-1)?.includes('My Cloud lacks 1 files of what it holds. The bots go on running here'))
  home.joined()
  assert.deepEqual([journal()?.behind, home.away()], [undefined, false])
  // The clock was set back since.
  const late = homeAlone({ behind: { tries: 1, retryAt: now() + 2 * HOUR } })
  await late.ask('routine:new')
  assert.equal(late.proofs(), 1)
})

test('it comes home twice a day at most', async () => {
  const { ask, journal, now } = homeAlone()
  assert.equal(await ask('a'), 'under way')
  const { rejoins = [] } = journal() ?? {}
  const capped = homeAlone({ rejoins: [...rejoins, now()] })
  assert.equal(await capped.ask('b'), 'stuck')
  assert.deepEqual([capped.proofs(), capped.journal()?.behind?.capped], [0, true])
  await capped.clock.pass(24 * HOUR)
  assert.equal(await capped.ask('b'), 'under way')
  assert.equal(capped.journal()?.phase, 'keeping')
})
