import assert from 'node:assert/strict'
import { existsSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { profileDir } from '../../this-computer/workspaces/folders.ts'
import type { Home } from '../../this-computer/workspaces/local-profiles.ts'
import type { RememberedPlace } from './home-places.ts'
import { createLastWorkspace } from './last-workspace.ts'

const cafe: RememberedPlace = { profile: 'cafe' }

test('a workspace opens again when it is on screen once the clicks are over, and only then', () => {
  const cases: [last: RememberedPlace | undefined, activeId: string, home: Home, kept: RememberedPlace | undefined][] =
    [
      [undefined, 'local', 'local', cafe],
      [{ profile: 'bar' }, 'local', 'local', cafe],
      [cafe, 'office', 'local', undefined],
      [{ server: 's' }, 'office', 'local', { server: 's' }],
      [cafe, 'office', 'cloud', cafe],
    ]
  for (const [last, activeId, home, kept] of cases) {
    let now = last
    createLastWorkspace({
      homePlaces: {
        remembered: () => now,
        remember(place) {
          now = place
        },
      },
      places: { current: () => ({ environments: [], activeId }) },
      profiles: {
        mode: () => home,
        places: ({ activeLocal }) => [
          { id: 'cafe', name: 'Café', color: null, swatch: null, ...(activeLocal && { active: true }) },
        ],
      },
      defaultDir: '/data',
    }).keep()
    assert.deepEqual(now, kept)
  }
})

function folder({ last = cafe, activeId = 'local', home = 'local' as Home, offered = ['cafe'], forgotten = () => {} }) {
  const defaultDir = join(mkdtempSync(join(tmpdir(), 'last-')), 'data')
  const found = createLastWorkspace({
    homePlaces: { remembered: () => last, remember: forgotten },
    places: { current: () => ({ environments: [], activeId }) },
    profiles: {
      mode: () => home,
      places: () => offered.map((id) => ({ id, name: id, color: null, swatch: null })),
    },
    defaultDir,
  }).folder()
  if (found) assert.equal(found, profileDir(defaultDir, 'cafe'))
  return found && existsSync(join(found, 'config.json'))
}

test('the workspace that was on screen is the one to start on, where this computer is home', () => {
  assert.equal(folder({}), true, 'and it is ready for a server, even when its folder is gone')
  const others = [
    { last: { server: 's' } },
    { activeId: 's' },
    { home: 'cloud' as const },
    { home: null },
    { offered: [] },
  ]
  for (const other of others) assert.equal(folder(other), undefined)
})

test('where the app was killed on its way to a server, the server is the one place to open', () => {
  let forgotten = 0
  folder({ activeId: 'office', forgotten: () => void forgotten++ })
  assert.equal(forgotten, 1)
})
