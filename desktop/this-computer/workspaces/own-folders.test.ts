import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { byAllNames, ownFolders } from './own-folders.ts'

test('the app’s own folders are known by every name that leads to them, also before they are there', () => {
  const base = realpathSync(mkdtempSync(join(tmpdir(), 'own-folders-')))
  const disk = join(base, 'disk')
  const home = join(base, 'home')
  mkdirSync(join(disk, 'usual'), { recursive: true })
  symlinkSync(disk, home)
  symlinkSync(join(disk, 'usual'), join(disk, '.marlzelk'))

  const own = ownFolders({
    userData: join(home, 'settings'),
    dataDir: `${join(home, '.marlzelk')}/`,
    formerDir: join(home, 'former'),
    running: join(home, '.marlzelk-profiles', 'work'),
    saved: ['/mnt/stick/bots'],
  })
  const known = byAllNames(own)

  const places = ['settings', 'usual', '.marlzelk-clean', '.marlzelk-profiles', 'former', '.marlzelk-profiles/work']
  for (const place of places) assert.ok(known.includes(join(disk, place)), `${place} in ${known}`)
  assert.ok(known.includes('/mnt/stick/bots'))
})
