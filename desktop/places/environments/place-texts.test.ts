import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  allowedOrigins,
  type EnvironmentEntry,
  inPlaceOrder,
  otherPlaces,
  teamRoleLabel,
} from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { workspaceWindowTitle } from './window-title.ts'
import { workspaceSummary } from './workspace-summary.ts'

const cloud: EnvironmentEntry = { id: 'c', kind: 'remote', name: 'My Cloud', origin: 'https://my.example', home: true }
const office: EnvironmentEntry = {
  id: 'o',
  kind: 'remote',
  name: 'Office',
  origin: 'http://10.0.0.5:8799',
  color: 'red',
}
const acme: EnvironmentEntry = {
  ...{ id: 't', kind: 'remote', name: 'Acme', origin: 'https://acme.example' },
  team: { id: 'acme', role: 'owner' },
}
const work: EnvironmentEntry = { id: 'w', kind: 'local', name: 'Work', dataDir: '/home/me/work' }
const all = [work, office, acme, cloud]

test('the title says whose computer the window shows', () => {
  const title = (activeId: string, homeOrigin?: string, environments = all, endpoint?: string) =>
    workspaceWindowTitle(
      { environments, activeId },
      endpoint ? { serverName: 'Studio', endpoint } : undefined,
      homeOrigin,
      englishText.t,
    )
  const cases: [string, string][] = [
    [title('local'), 'Marlzelk'],
    [title('w'), 'Marlzelk'],
    [title('o'), 'Marlzelk — Office (10.0.0.5:8799)'],
    [title('c'), 'Marlzelk — My Cloud (my.example)'],
    [title('t', cloud.origin), 'Marlzelk — Acme'],
    [title('c', cloud.origin), 'Marlzelk — My Cloud'],
    [title('c', cloud.origin, [cloud, work]), 'Marlzelk'],
    [title('o', undefined, all, 'https://studio.example:443/x'), 'Marlzelk — Connected to: Studio (studio.example)'],
  ]
  for (const [text, expected] of cases) assert.equal(text, expected)
})

test('a page learns of its own place alone', () => {
  const summary = (activeId: string) => workspaceSummary({ environments: [work, office, acme], activeId })
  assert.deepEqual(summary('local'), { local: true, name: 'This computer' })
  assert.deepEqual(summary('w'), { local: true, name: 'Work', localPath: '/home/me/work', missing: false })
  assert.deepEqual(summary('o'), { local: false, name: 'Office', origin: 'http://10.0.0.5:8799', color: 'red' })
  assert.deepEqual(summary('t'), { local: false, name: 'Acme', origin: 'https://acme.example', role: 'Super admin' })
  assert.equal(teamRoleLabel('boss'), 'User')
})

test('the places stand in one order, and the window may show their servers', () => {
  const order = (home?: string) => inPlaceOrder(all, home).map(({ id }) => id)
  assert.deepEqual(
    [order(), order(cloud.origin)],
    [
      ['t', 'w', 'o', 'c'],
      ['c', 't', 'w', 'o'],
    ],
  )
  const state = { environments: all, activeId: 'o' }
  assert.equal(otherPlaces(state, cloud.origin), 2)
  const origins = allowedOrigins(state, 'http://127.0.0.1:8799')
  assert.deepEqual([...origins], ['http://127.0.0.1:8799', office.origin, acme.origin, cloud.origin])
})
