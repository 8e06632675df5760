import assert from 'node:assert/strict'
import { test } from 'node:test'
import { madeUpWindow, OWN_PAGE } from '../../../test/support/made-up-window.ts'
import type { EnvironmentEntry, RemoteEntry } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { guard } from '../../pages/senders/local-origin.ts'
import { createPageThere, installNewBotThere } from './new-bot-there.ts'
import { NEW_BOT } from './waiting-click.ts'

const remote = (id: string, marks: Partial<RemoteEntry> = {}): RemoteEntry => ({
  id,
  kind: 'remote',
  name: id,
  origin: `https://${id}.example`,
  ...marks,
})

test('this computer’s page may ask it of saved servers and My Cloud, and makes the bot itself where it can', async () => {
  const { hub, call, sent, page, go, click } = await madeUpWindow()
  const role = { id: 'x', role: 'owner' } as const
  const saved: EnvironmentEntry[] = [
    remote('studio'),
    remote('cloud', { home: true }),
    remote('mine', { cloud: role }),
    remote('team', { team: role }),
    remote('other', { cloud: role }),
    { id: 'folder', kind: 'local', name: 'Work', dataDir: '/work' },
  ]
  let turn = 0
  const open = (id: string) => {
    turn += 1
    return go(`https://${id}.example/`)
  }
  const asked: string[] = []
  let inPlace: () => Promise<{ place: string } | null> = async () => ({ place: 'k' })
  installNewBotThere({
    hub,
    guard: (_, handler) => guard((from) => from.page === page, 'not here', handler),
    saved: () => saved,
    cloudOrigin: () => 'https://mine.example',
    inPlace(entry) {
      asked.push(entry.id)
      return inPlace()
    },
    there: createPageThere({ click, open, turn: () => turn }),
    t: englishText.t,
  })
  const ask = (id: unknown) => call('environments:new-bot-there', id)

  for (const id of ['local', 'folder', 'team', 'other', 'gone', { id: 'studio' }])
    await assert.rejects(ask(id), /This place isn't here/)
  assert.deepEqual([await ask('studio'), page.url(), asked], [{ place: 'k' }, OWN_PAGE, ['studio']])

  inPlace = async () => {
    // Meanwhile the person chooses another place.
    await open('other')
    return null
  }
  assert.deepEqual([await ask('studio'), page.url(), sent], [true, 'https://other.example/', []])

  inPlace = () => Promise.reject(new Error('no session'))
  assert.deepEqual([await ask('studio'), page.url(), sent], [true, 'https://studio.example/', [NEW_BOT]])
  asked.length = 0
  for (const id of ['cloud', 'mine'])
    assert.deepEqual([await ask(id), page.url(), asked], [true, `https://${id}.example/`, []])
  assert.equal(sent.length, 3)
})
