import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, statSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { mainCompileCacheDir } from '../../ground/compile-cache-folder.js'
import { settleCompileCache } from './compile-cache.ts'

test('only an app that stays in its place keeps a cache', () => {
  const usual = { packaged: true, userData: '/data', resourcesPath: '/opt/app/resources', env: {} }
  assert.equal(mainCompileCacheDir(usual), '/data/main-compile-cache')
  for (const odd of [
    { packaged: false },
    { userData: undefined },
    { env: { APPIMAGE: '/x' } },
    { resourcesPath: '/private/AppTranslocation/1/Resources' },
  ])
    assert.equal(mainCompileCacheDir({ ...usual, ...odd }), undefined)
})

test('settling drops only other runtimes’ folders that a day has passed by', () => {
  const root = mkdtempSync(join(tmpdir(), 'cache-'))
  const now = Date.now()
  const folders = { 'v24.21.0-a-1': 48, 'v24.11.0-b-1': 25, 'v24.12.0-b-1': 1, 'not-a-cache': 25 }
  const age = (name: string, hours: number) => {
    mkdirSync(join(root, name), { recursive: true })
    utimesSync(join(root, name), now / 1000, now / 1000 - hours * 3600)
  }
  for (const [name, hours] of Object.entries(folders)) age(name, hours)
  let written = 0
  const flushCompileCache = () => {
    written += 1
  }
  const settle = (current: string) =>
    settleCompileCache({
      module: { flushCompileCache, getCompileCacheDir: () => current },
      root,
      now: () => now,
    })

  settle(tmpdir())
  assert.equal(readdirSync(root).length, 4, 'a cache kept elsewhere says nothing about these folders')
  settle(join(root, 'v24.21.0-a-1'))
  assert.deepEqual(readdirSync(root).sort(), ['not-a-cache', 'v24.12.0-b-1', 'v24.21.0-a-1'])
  assert.ok(Math.abs(statSync(join(root, 'v24.21.0-a-1')).mtimeMs - now) < 2)
  assert.equal(written, 2)
})
