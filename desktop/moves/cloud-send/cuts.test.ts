import { cpSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { bothEnds } from '../../../test/support/both-ends.ts'
import { createBlade, type Journey, surviveCuts } from '../../../test/support/cuts.ts'
import { changeHome, fillHome } from '../../../test/support/full-home.ts'
import { openTwoPlaces } from '../../../test/support/send-between.ts'
import { createCarriers } from './carriers.ts'

/** A move from a home that has something of everything, each time on fresh copies of the same files. */
async function moveFrom(t: TestContext, { moved }: { readonly moved: boolean }) {
  const folder = mkdtempSync(join(tmpdir(), 'cuts-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  const full = join(folder, 'full')
  const first = await openTwoPlaces(full, createCarriers())
  await fillHome(first.here)
  await first.there.call('POST', '/api/bots', { id: 'theirs', name: ' scout ' })
  if (moved) {
    await move(first)
    await first.clock.pass(1_000)
    await changeHome(first.here, 1)
  }
  await first.world.close()

  return async (): Promise<Journey> => {
    const home = join(folder, 'one')
    cpSync(full, home, { recursive: true })
    const two = await openTwoPlaces(home, createCarriers())
    await two.clock.pass(2_000)
    return {
      run: (blade) => move(two, blade),
      async change() {
        await two.clock.pass(1_000)
        await changeHome(two.here, moved ? 2 : 1)
      },
      ends() {
        const { creating, created, unfinished } = Object(
          Object.values(JSON.parse(readFileSync(two.file, 'utf8')).clouds)[0],
        )
        return [...bothEnds(two.from.dataDir, two.to.dataDir), { creating, created, unfinished }]
      },
      async close() {
        await two.world.close()
        rmSync(home, { recursive: true, force: true })
      },
    }
  }
}

async function move({ start }: Awaited<ReturnType<typeof openTwoPlaces>>, blade = createBlade()) {
  const { send } = await start({ blade })
  await send({ reason: 'move' })
  await send({ reason: 'move', final: true })
}

test('a move that is cut off at any moment arrives whole in the end, and nothing twice', async (t) => {
  await surviveCuts(await moveFrom(t, { moved: false }))
})

test('so does one that brings what changed since the last', async (t) => {
  await surviveCuts(await moveFrom(t, { moved: true }))
})
