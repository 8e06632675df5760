import assert from 'node:assert/strict'
import { test } from 'node:test'
import { bothEnds } from '../../../test/support/both-ends.ts'
import { surviveCuts } from '../../../test/support/cuts.ts'
import { fillHome } from '../../../test/support/full-home.ts'
import { openTwoHomes } from '../../../test/support/home-between.ts'

type Runs = ReturnType<Awaited<ReturnType<typeof openTwoHomes>>['world']['runs']>

/** Works every ten minutes, wherever it is on. */
const TICKS = { id: 'ticks', botId: 'juno', title: 'ticks', prompt: 'ticks', every: 600_000 }
const LATE = 'one-more'

test('a move that is killed at any moment loses nothing, doubles nothing, and no bot works in two places', () =>
  surviveCuts({
    async prepare(home) {
      const two = await openTwoHomes(home)
      await fillHome(two.here)
      await two.here.call('POST', '/api/routines', TICKS)
      await two.world.close()
    },
    async open(home) {
      const two = await openTwoHomes(home)
      await two.clock.pass(2_000)
      return {
        run: two.run,
        /** The person writes once more, if this computer takes it. */
        change: () => two.here.call('POST', '/api/bots/scout/messages', { text: LATE, threadId: LATE, sendId: LATE }),
        ends() {
          neverInTwoPlaces(two.world.runs())
          const ends = bothEnds(two.from.dataDir, two.to.dataDir)
          const [here, there] = ends.map(({ lines }) => lines.filter((line) => line.includes(LATE)).length)
          assert.equal(there, here, 'what was written last is on both sides or on none')
          return ends.map(({ files, lines, records }) => ({ files, lines: plain(lines), records: plain(records) }))
        },
        close: two.world.close,
      }
    },
  }))

/** Without what depends on how long the move took. */
const plain = (lines: readonly string[]) => lines.filter((line) => !line.includes(LATE) && !line.includes('ticks'))

function neverInTwoPlaces(runs: Runs) {
  const started = runs.filter(({ what }) => what === 'started')
  const names = started.map(({ place }) => place.name)
  assert.equal(new Set(started.map(({ automation, due }) => `${automation} ${due}`)).size, started.length, 'ran twice')
  assert.ok(names.lastIndexOf('Here') < names.indexOf('My Cloud') || !names.includes('My Cloud'), 'worked here again')
}
