import assert from 'node:assert/strict'
import test from 'node:test'
import type { Sender } from '../../../platform/hub.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import { openingChannels } from './opening-channels.ts'

test('a page opens only a team that the person is in by the service’s present word, and by its name there', async () => {
  const opened: unknown[] = []
  const { 'cloud-account:openTeam': openTeam } = openingChannels({
    connectCloud: async () => {},
    openTeam: async (team) => opened.push(team),
    t: (key) => key,
  })
  const asks = async (status: string, ...given: unknown[]) => {
    const state = { status, teams: [{ id: 'crew', name: 'Crew', role: 'member' }] }
    return openTeam?.({ state: () => state } as unknown as CloudAccountClient, {} as Sender, ...given)
  }

  await assert.rejects(asks('connected', 'others'), { message: 'native.cloud.notInTeam' })
  await assert.rejects(asks('unreachable', 'crew'), { message: 'native.cloud.notInTeam' })
  assert.equal(await asks('connected', 'crew', 'https://elsewhere.example'), undefined)
  assert.deepEqual(opened, [{ id: 'crew', name: 'Crew' }])
})
