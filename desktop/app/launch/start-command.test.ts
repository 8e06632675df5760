import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { forgetOthersAppImage, startCommandIn } from './start-command.js'

test('only the AppImage that the app itself came as is started again, not that of the terminal around it', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'mounts-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const root = join(folder, 'app/usr/lib')
  mkdirSync(root, { recursive: true })
  mkdirSync(join(folder, 'ap'))
  symlinkSync(join(folder, 'app'), join(folder, 'link'))
  for (const [APPDIR, isOwn] of [
    [join(folder, 'app'), true],
    [join(folder, 'link'), true],
    [undefined, true],
    [join(folder, 'ap'), false],
    [join(folder, 'gone'), false],
  ] as const) {
    const env = { APPIMAGE: '/home/me/One.AppImage', ...(APPDIR && { APPDIR }) }
    forgetOthersAppImage(env, root)
    assert.equal(startCommandIn(env)[0] === '/home/me/One.AppImage', isOwn, APPDIR)
  }
})
