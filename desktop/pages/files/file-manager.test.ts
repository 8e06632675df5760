import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import fsp from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, win32 } from 'node:path'
import { after, test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { openFolder, openLogsFolder, revealInFolder } from './file-manager.ts'

const root = realpathSync(mkdtempSync(join(tmpdir(), 'file-manager-')))
after(() => rmSync(root, { recursive: true }))
const place = (...parts: string[]) => join(root, ...parts)

type Files = Pick<typeof fsp, 'realpath' | 'stat'>
const untouched = { realpath: () => assert.fail('looked at'), stat: () => assert.fail('looked at') } as unknown as Files
/** A disk on which everything is a folder, but for what these rules say. */
const madeUpDisk = ({ realpath = async (path: string) => path, missing = /Info\.plist$/ } = {}) =>
  ({
    realpath,
    stat: async (path: string) => {
      if (missing.test(path)) throw Object.assign(new Error(), { code: 'ENOENT' })
      return { isDirectory: () => true, isFile: () => false }
    },
  }) as unknown as Files

test('a text that is no plain local path is refused without a look at any disk', async () => {
  const everywhere = ['secret.txt', '../secret.txt', 'file:///x', 'https://x.example/', '//server/share/x', '/\\x', '']
  const texts = [...everywhere, '\0', '/x\0', undefined, null, 42]
  const onWindows = ['\\\\server\\share\\x', '\\\\?\\C:\\x', 'C:relative', 'file:///C:/x', ...texts]
  for (const [rules, paths] of [
    [undefined, texts],
    [win32 as never, onWindows],
  ] as const) {
    for (const path of paths) {
      const surroundings = { files: untouched, rules }
      assert.equal(await revealInFolder(path, { reveal: assert.fail, ...surroundings }), 'invalid', String(path))
      assert.equal(await openFolder(path, { open: assert.fail, ...surroundings }), 'invalid', String(path))
    }
  }
})

test('any file or folder of this computer can be shown, in its normal form', async () => {
  writeFileSync(place('secret.txt'), '')
  const shown: string[] = []
  const show = (path: string) => revealInFolder(path, { reveal: (path) => shown.push(path) })
  assert.equal(await show(`${root}/elsewhere/../secret.txt`), 'shown')
  assert.equal(await show(root), 'shown')
  assert.equal(await show(place('none')), 'missing')
  assert.equal(await show('/dev/null'), 'invalid')
  assert.deepEqual(shown, [place('secret.txt'), root])
})

test('only a plain folder is opened, and never a program', async () => {
  mkdirSync(place('Plain folder'))
  mkdirSync(place('.hidden'))
  mkdirSync(place('Calculator.app'))
  mkdirSync(place('bundle/Contents'), { recursive: true })
  writeFileSync(place('bundle/Contents/Info.plist'), '')
  writeFileSync(place('run.sh'), '')
  symlinkSync(place('Calculator.app'), place('to app'))
  symlinkSync(place('bundle'), place('to bundle'))
  symlinkSync(place('Plain folder'), place('to plain'))
  const opened: string[] = []
  const open = async (path: string) => {
    opened.push(path)
    return ''
  }
  for (const name of ['run.sh', 'Calculator.app', 'bundle', 'to app', 'to bundle']) {
    assert.equal(await openFolder(place(name), { open }), 'not-folder', name)
  }
  assert.equal(await openFolder(place('none'), { open }), 'missing')
  for (const path of [`${root}/none/../Plain folder`, place('to plain'), place('.hidden')]) {
    assert.equal(await openFolder(path, { open }), 'opened')
  }
  assert.deepEqual(opened, [place('Plain folder'), place('Plain folder'), place('.hidden')])
  assert.equal(await openFolder(root, { open: async () => 'no file manager' }), 'failed')
  assert.equal(await openFolder(root, { open: () => Promise.reject(new Error()) }), 'failed')
})

test('on Windows a folder opens in its normal form, and a drive that leads to a share does not', async () => {
  const opened: string[] = []
  const needs = { open: async (path: string) => String(opened.push(path) && ''), rules: win32 as never }
  const reports = 'C:\\Users\\Zelk\\Reports\\..\\Reports'
  assert.equal(await openFolder(reports, { ...needs, files: madeUpDisk() }), 'opened')
  const share = { ...madeUpDisk({ realpath: async () => '\\\\server\\share' }), stat: untouched.stat }
  assert.equal(await openFolder('S:\\x', { ...needs, files: share }), 'not-folder')
  assert.deepEqual(opened, ['C:\\Users\\Zelk\\Reports'])
})

test('a disk that never answers opens nothing, not even later; a program that goes on running is no failure', async () => {
  const clock = createMadeUpClock()
  const { promise: late, resolve } = Promise.withResolvers<string>()
  const stuck = openFolder('/mnt/x', { open: assert.fail, files: madeUpDisk({ realpath: () => late }), clock })
  await clock.pass(3_000)
  assert.equal(await stuck, 'not-folder')
  resolve('/mnt/x')

  const running = openFolder('/x', { open: () => new Promise(() => {}), files: madeUpDisk(), clock })
  await clock.pass(10_000)
  assert.equal(await running, 'opened')
  assert.deepEqual(clock.waits(), [])
})

test('what can’t be looked into may be a program', async () => {
  const stat = async (path: string) => {
    if (path.endsWith('Info.plist')) throw Object.assign(new Error(), { code: 'EACCES' })
    return { isDirectory: () => true }
  }
  const files = { ...madeUpDisk(), stat } as unknown as Files
  assert.equal(await openFolder('/x', { open: assert.fail, files }), 'not-folder')
})

test('the logs folder is made where it is missing, and says why it did not open', async () => {
  const folder = place('logs/app')
  assert.deepEqual(await openLogsFolder(folder, { open: async () => '' }), { folder, opened: true })
  assert.ok((await fsp.stat(folder)).isDirectory())
  const open = () => Promise.reject(new Error('no file manager'))
  assert.deepEqual(await openLogsFolder(folder, { open }), { folder, opened: false, error: 'no file manager' })
})
