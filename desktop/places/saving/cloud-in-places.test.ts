import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'
import { withEnvironment } from '../environments/edits.ts'
import { createCloudInPlaces } from './cloud-in-places.ts'

test('My Cloud is saved once the account has one, and no state of the account fails', async () => {
  let state: EnvironmentsState = { environments: [], activeId: 'local' }
  const saved: unknown[] = []
  const lines: string[] = []
  const follow = createCloudInPlaces<{ origin: string }, { status: string; machine?: { origin: string } }>({
    places: {
      current: () => state,
      persistEnvironments(next) {
        state = next
        saved.push(next.environments.map(({ name }) => name))
      },
    },
    withoutOldCloudHome: (before) => before,
    withCloudHome: (before, machine, makeId, look) =>
      !machine || before.environments.length > 0
        ? before
        : withEnvironment(before, { origin: machine.origin, name: look?.name }, makeId),
    chosenLook: () => undefined,
    listedLook: () => ({ name: 'Studio' }),
    followOthers({ status }) {
      if (status === 'broken') throw new Error('no teams')
    },
    log: (line) => void lines.push(line),
  })
  const machine = { origin: 'https://cloud.example' }
  for (const status of ['signed-out', 'unavailable', 'connected', 'connected', 'broken'])
    await follow({ status, machine })
  assert.deepEqual(saved, [['Studio']])
  assert.deepEqual(lines, ['cloud home: could not list the Cloud machine under Servers (no teams)'])
})
