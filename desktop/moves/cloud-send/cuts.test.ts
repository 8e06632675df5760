import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import * as v from 'valibot'
import { bothEnds } from '../../../test/support/both-ends.ts'
import { createBlade, type Moving, surviveCuts } from '../../../test/support/cuts.ts'
import { changeHome, fillHome } from '../../../test/support/full-home.ts'
import { openTwoPlaces } from '../../../test/support/send-between.ts'
import { createCarriers } from './carriers/carriers.ts'

const sentPair = v.strictTuple([v.string(), v.string()])

type Two = Awaited<ReturnType<typeof openTwoPlaces>>

async function move({ start }: Two, blade = createBlade()) {
  const { send } = await start({ blade })
  await send({ reason: 'move' })
  await send({ reason: 'move', final: true })
}

/** A move from a home that has something of everything, the first one or one after it. */
const moving = ({ before }: { readonly before: number }): Moving => ({
  async prepare(home) {
    const two = await openTwoPlaces(home, createCarriers())
    await fillHome(two.here)
    await two.there.call('POST', '/api/bots', { id: 'theirs', name: ' scout ' })
    for (let time = 1; time <= before; time += 1) {
      await move(two)
      await two.clock.pass(1_000)
      await changeHome(two.here, time)
    }
    await two.world.close()
  },
  async open(home) {
    const two = await openTwoPlaces(home, createCarriers())
    await two.clock.pass(2_000)
    return {
      run: (blade) => move(two, blade),
      async change() {
        await two.clock.pass(1_000)
        await changeHome(two.here, before + 1)
      },
      ends() {
        // Of what went, only the hashes here: those there can tell when it came.
        const text = JSON.parse(readFileSync(two.file, 'utf8'), (_, one) => (v.is(sentPair, one) ? one[0] : one))
        const { last, whole, arrived, environmentId, ...remembered } = Object(Object.values(text.clouds)[0])
        return [...bothEnds(two.from.dataDir, two.to.dataDir), remembered]
      },
      close: two.world.close,
    }
  },
})

test('a move that is cut off at any moment arrives whole in the end, and nothing twice', () =>
  surviveCuts(moving({ before: 0 })))

test('so does one that brings what changed since the last', () => surviveCuts(moving({ before: 1 })))
