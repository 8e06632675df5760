import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createBlade } from '../../../test/support/cuts.ts'
import { openTwoHomes } from '../../../test/support/home-between.ts'

const LIST = new URLSearchParams({
  path: 'workspaces/juno/list.txt',
  size: '4',
  sha256: hash('sha256', 'milk'),
  offset: '0',
})
const MONTH = 30 * 24 * 3_600_000

test('what My Cloud lost when it was put back to an earlier day is there again before the copy here may go', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'done-'))
  const two = await openTwoHomes(home)
  t.after(async () => {
    await two.world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const { here, there, to, clock } = two
  const say = (threadId: string) =>
    here.call('POST', '/api/bots/juno/messages', { text: threadId, threadId, sendId: threadId })
  const heard = async (threadId: string) =>
    JSON.stringify((await there.call('GET', `/api/threads/${threadId}/messages`)).body).includes(threadId)
  await here.call('POST', '/api/bots', { id: 'juno', name: 'Juno' })
  await say('deleted')
  await clock.pass(5_000)
  // They go on typing.
  await two.run(createBlade(), { isOver: ({ phase }) => phase === 'wait', needs: { lastInput: clock.now } })
  const earlier = join(home, 'earlier')
  cpSync(to.dataDir, earlier, { recursive: true })
  await say('lost')
  await here.upload(`/api/cloud-send/files?${LIST}`, new TextEncoder().encode('milk'), '')
  await clock.pass(5_000)
  await two.run()
  await to.stop()
  rmSync(to.dataDir, { recursive: true })
  cpSync(earlier, to.dataDir, { recursive: true })
  await to.start()
  await there.call('DELETE', '/api/threads/deleted')
  assert.deepEqual([await heard('lost'), await heard('deleted')], [false, false])

  const cloud = { account: 'ana', ready: true, moves: true, ended: false, paid: true, verified: true }
  const app = await two.start(createBlade(), {
    needs: { cloud: () => ({ ...cloud, origin: to.origin, machine: to.origin }) },
  })
  await clock.pass(MONTH)
  await app.kick()
  assert.deepEqual([await heard('lost'), await heard('deleted')], [true, false])
  const { forgot, left } = app.journal() ?? {}
  const onlyHere = [{ label: 'Juno', error: "One of its files didn't reach My Cloud." }]
  assert.deepEqual([forgot, left], [undefined, onlyHere], 'the person is told what is only here, and it stays')
})
