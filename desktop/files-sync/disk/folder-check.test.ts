import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { checkFolder } from './folder-check.ts'

test('the home folder, the app’s own folders and those with keys are never shared', (t) => {
  const disk = realpathSync(mkdtempSync(join(tmpdir(), 'folder-check-')))
  t.after(() => rmSync(disk, { recursive: true }))
  const home = join(disk, 'home')
  const at = (...path: readonly string[]) => join(home, ...path)
  const folders = [
    '.ssh',
    '.claude/skills',
    'Documents/Zelk',
    'bots/data',
    'Project/sub',
    'Project/node_modules',
    'Other',
  ]
  for (const folder of folders) mkdirSync(at(folder), { recursive: true })
  writeFileSync(at('Project/a.txt'), '123456789')
  writeFileSync(at('Project/node_modules/x.js'), 'x')
  symlinkSync(at('bots'), at('a link to them'))
  symlinkSync(at('a link to them/data'), at('data'))
  const own = [at('data'), at('Documents/Zelk')]
  const check = (pcPath: string, shared: readonly string[] = []) => checkFolder({ pcPath, home, own, shared })

  const cases: [string, string][] = [
    [home, 'too-broad'],
    [disk, 'too-broad'],
    ['/', 'too-broad'],
    [at('nowhere'), 'not-a-folder'],
    [at('Project/a.txt'), 'not-a-folder'],
    [at('bots'), 'app-data'],
    [at('bots/data'), 'app-data'],
    [at('Documents'), 'app-data'],
    [at('.ssh'), 'private'],
    [at('.claude/skills'), 'private'],
  ]
  for (const [path, refusal] of cases) assert.equal(check(path).refusal, refusal, path)
  assert.deepEqual(check(at('Project')), {
    ...{ name: 'Project', pcPath: at('Project'), files: 1, bytes: 9, partial: false, refusal: null },
  })
  assert.equal(check(at('Project/sub'), [at('Project')]).refusal, 'already-shared')
  assert.equal(check(at('Project'), [at('Project/sub')]).refusal, 'already-shared')
  assert.equal(check(at('Other'), [at('Project')]).refusal, null)
})
