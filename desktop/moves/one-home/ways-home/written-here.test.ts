import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createBlade } from '../../../../test/support/cuts.ts'
import { openTwoHomes } from '../../../../test/support/home-between.ts'

test('what the person writes and makes while a backup is about to take its place is there afterwards', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'written-'))
  const two = await openTwoHomes(home)
  t.after(async () => {
    await two.world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const { here, from } = two
  const say = (text: string) => here.call('POST', '/api/bots/juno/messages', { text, threadId: 'trip', sendId: text })
  await here.call('POST', '/api/bots', { id: 'juno', name: 'Juno' })
  await say('before')
  await two.clock.pass(5_000)
  await two.run()

  const blade = createBlade()
  const lateWriter: typeof blade = {
    ...blade,
    async request(name, ask) {
      if (name.startsWith('POST /api/workspace-backup/restore')) {
        await say('late')
        await here.call('POST', '/api/bots', { id: 'nova', name: 'Nova' })
        // A bot at work would keep the backup waiting.
        await two.clock.pass(5_000)
      }
      return blade.request(name, ask)
    },
  }
  while (await two.run(lateWriter, { keeps: true, isOver: (now) => now.phase === 'back' && !now.switchBack })) {
    await from.stop()
    await from.start()
  }
  const { body } = await here.call('GET', '/api/threads/trip/messages')
  assert.match(JSON.stringify(body), /"before".*"late"/)
  assert.ok((await here.call('GET', '/api/bot-moves/nova')).ok)
})
