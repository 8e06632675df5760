import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { type Cut, createBlade } from '../../../../test/support/cuts.ts'
import { openTwoHomes } from '../../../../test/support/home-between.ts'
import { jsonFile } from '../../../ground/json-file.ts'
import type { OneHomeJournal } from '../journal.ts'

/** When the app is killed: at which of its effects, counted from the one that has the backup put in place. */
const KILLS: readonly [when: string, effect: number, how: Cut['how']][] = [
  ['never', Number.NaN, 'killed before'],
  ['before the backup is due', 0, 'killed before'],
  ['before it has noted that it is', 1, 'killed before'],
  ['before it opens again', 1, 'killed after'],
]

for (const [when, effect, how] of KILLS)
  test(`what the person writes and makes while a backup is about to take its place is there afterwards; killed ${when}`, async (t) => {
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

    const cut = { at: Number.NaN, how }
    const blade = createBlade(cut)
    const lateWriter: typeof blade = {
      ...blade,
      async request(name, ask) {
        if (name.startsWith('POST /api/workspace-backup/restore')) {
          await say('late')
          await here.call('POST', '/api/bots', { id: 'nova', name: 'Nova' })
          // A bot at work would keep the backup waiting.
          await two.clock.pass(5_000)
          cut.at = blade.effects.length + effect
        }
        return blade.request(name, ask)
      },
    }
    const wishes: Parameters<typeof two.run>[1] = {
      keeps: true,
      isOver: ({ phase, switchBack }) => phase === 'back' && !switchBack,
    }
    const openAgain = async () => {
      await from.stop()
      await from.start()
    }
    await two.run(lateWriter, wishes)
    do await openAgain()
    while (await two.run(createBlade(), wishes))
    const { body } = await here.call('GET', '/api/threads/trip/messages')
    assert.match(JSON.stringify(body), /"before".*"late"/)
    assert.ok((await here.call('GET', '/api/bot-moves/nova')).ok)
  })

test('what the person writes while a computer that they use comes home again is there afterwards', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'written-'))
  const two = await openTwoHomes(home)
  t.after(async () => {
    await two.world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const { here, from } = two
  const say = (text: string) => here.call('POST', '/api/bots/juno/messages', { text, threadId: 'trip', sendId: text })
  const isOver = ({ phase, switchBack }: Partial<OneHomeJournal>) => phase === 'back' && !switchBack
  const live = async (blade = createBlade()) => {
    while (await two.run(blade, { keeps: true, isOver })) {
      await from.stop()
      await from.start()
    }
  }
  await here.call('POST', '/api/bots', { id: 'juno', name: 'Juno' })
  await say('before')
  await two.clock.pass(5_000)
  await two.run()
  await live()

  const journal = jsonFile(join(home, 'one-home.json'))
  journal.write({ ...Object(journal.read()), phase: 'keeping', keptFrom: 'back', rejoin: true })
  const blade = createBlade()
  let asked = 0
  await live({
    ...blade,
    async request(name, ask) {
      // The last time, My Cloud is asked whether it rested.
      if (name === 'POST /api/home-lease' && ++asked === 2) await say('late')
      return blade.request(name, ask)
    },
  })
  const { body } = await here.call('GET', '/api/threads/trip/messages')
  assert.match(JSON.stringify(body), /"before".*"late"/)
})
