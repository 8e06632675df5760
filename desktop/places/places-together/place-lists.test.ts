import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpList } from './made-up-list.ts'

test('My Cloud is read once the hosted service says that it is awake, in the background and as the window', async (t) => {
  const { together, told, seen, asked, bot } = await createMadeUpList(t)
  const nova = await bot('cloud', { name: 'Nova' })
  asked('cloud')
  together.set('computer', true)
  assert.equal(together.state('computer').other?.state, 'loading')
  const { other } = await told()
  assert.deepEqual([other?.home, other?.state, other?.newBot], ['cloud', 'ready', true])
  assert.deepEqual(
    other?.bots.map(({ name }) => name),
    ['Zelk', 'Nova'],
  )
  assert.deepEqual(other?.bots[1]?.id, nova.id)
  const [read, ...more] = asked('cloud')
  assert.deepEqual(
    [read?.url, read?.who, read?.headers['x-kiv-background'], more],
    ['/api/bots?messages=3', 'owner', '1', []],
  )
  assert.equal(seen.checks, 1)
})
