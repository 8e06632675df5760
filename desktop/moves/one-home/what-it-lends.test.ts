import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isInside, type LentTo, moveLending, shownFolder } from './what-it-lends.ts'

const lent = (path: string, more: Partial<LentTo> = {}): LentTo => ({
  enabled: true,
  terminal: true,
  folders: [{ path, write: true }],
  ...more,
})

test('a folder counts as lent only where My Cloud may write already', () => {
  const reach = (state: LentTo | null, folders: string[], more: { paused?: boolean; home?: string } = {}) =>
    moveLending({ state, folders, home: undefined, platform: 'linux', ...more })
  const yes = { paused: false, folderLent: true, terminal: true }
  assert.deepEqual(reach(lent('/srv/app'), ['/srv/app/', '/srv/app/web']), yes)
  for (const folders of [['/srv/app', '/elsewhere'], ['/srv/apple'], ['/srv'], []])
    assert.equal(reach(lent('/srv/app'), folders).folderLent, false, folders.join())
  assert.equal(reach(lent('', { folders: [{ path: '/srv', write: false }] }), ['/srv/app']).folderLent, false)

  // The person's own folder is lent by itself.
  const home = '/users/ada'
  assert.deepEqual(reach(null, [`${home}/app`], { home }), { paused: false, folderLent: true, terminal: false })
  assert.equal(reach(null, ['/srv/app'], { home }).folderLent, false)
  const nothing = { paused: true, folderLent: false, terminal: false }
  assert.deepEqual(reach(lent(home), [home], { home, paused: true }), nothing)
  assert.deepEqual(reach(lent(home, { problem: 'paused' }), [home], { home }), nothing)
  assert.deepEqual(reach(lent('/srv', { enabled: false }), ['/srv']), { ...nothing, paused: false })
})

test('folders are told apart as each system does, and shown from the person’s own on', () => {
  assert.deepEqual(
    [
      isInside('/volumes/code/app', '/Volumes/Code', 'darwin'),
      isInside('/srv/code/app', '/srv/Code', 'linux'),
      isInside('d:/code/site', 'D:\\Code\\', 'win32'),
      isInside('D:\\Codeshop', 'D:\\Code', 'win32'),
      isInside('/srv', '/', 'linux'),
    ],
    [true, false, true, false, false],
  )
  const shown = (folder: string, platform: NodeJS.Platform = 'linux') => shownFolder(folder, '/users/ada/', platform)
  assert.deepEqual(
    [shown('/users/ada/code/app'), shown('/users/ada'), shown('/users/adam'), shown('/users/ada/code', 'win32')],
    ['~/code/app', '~', '/users/adam', '/users/ada/code'],
  )
})
