import assert from 'node:assert/strict'
import { existsSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { RememberedPlace } from '../places/home-places.ts'
import { profileDir } from './folders.ts'
import { createLastWorkspace } from './last-workspace.ts'
import type { Home } from './local-profiles.ts'

const cafe: RememberedPlace = { profile: 'cafe' }

function folder({ last = cafe, activeId = 'local', home = 'local' as Home, offered = ['cafe'] }) {
  const defaultDir = join(mkdtempSync(join(tmpdir(), 'last-')), 'data')
  const found = createLastWorkspace({
    homePlaces: { remembered: () => last, remember() {} },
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
