import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { bothEnds } from '../../../test/support/both-ends.ts'
import { createBlade, type Moving, surviveCuts } from '../../../test/support/cuts.ts'
import { changeHome, fillHome } from '../../../test/support/full-home.ts'
import { openTwoPlaces } from '../../../test/support/send-between.ts'
import { createCarriers } from './carriers.ts'

type Two = Awaited<ReturnType<typeof openTwoPlaces>>

async function move({ start }: Two, blade = createBlade()) {
  const { send } = await start({ blade })
  await send({ reason: 'move' })
  await send({ reason: 'move', final: true })
}
async function changeLater({ clock, here }: Two, time: number) {
  await clock.pass(1_000)
  await changeHome(here, time)
}

/** A move from a home that has something of everything, the first one or one after it. */
const moving = ({ before }: { readonly before: number }): Moving => ({
  async prepare(home) {
    const two = await openTwoPlaces(home, createCarriers())
    await fillHome(two.here)
    await two.there.call('POST', '/api/bots', { id: 'theirs', name: ' scout ' })
    for (let time = 1; time <= before; time += 1) {
      await move(two)
      await changeLater(two, time)
    }
    await two.world.close()
  },
  async open(home) {
    const two = await openTwoPlaces(home, createCarriers())
    await two.clock.pass(2_000)
    return {
      run: (blade) => move(two, blade),
      change: () => changeLater(two, before + 1),
      ends() {
        const [kept] = Object.values(JSON.parse(readFileSync(two.file, 'utf8')).clouds)
        const { creating, created, unfinished, on } = Object(kept)
        return [...bothEnds(two.from.dataDir, two.to.dataDir), { creating, created, unfinished, on }]
      },
      close: two.world.close,
    }
  },
})

test('a move that is cut off at any moment arrives whole in the end, and nothing twice', () =>
  surviveCuts(moving({ before: 0 })))

test('so does one that brings what changed since the last', () => surviveCuts(moving({ before: 1 })))
