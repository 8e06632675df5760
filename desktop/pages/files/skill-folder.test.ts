import assert from 'node:assert/strict'
import {
  appendFileSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { type FolderEntry, planSkillFolder, skillFilePathProblem } from './skill-files.ts'
import { readChosenSkillFolder, readListedFile } from './skill-folder.ts'

const MIB = 1024 * 1024

function skillFolder(t: TestContext, files: Record<string, string | Buffer>) {
  const parent = realpathSync(mkdtempSync(join(tmpdir(), 'skill-')))
  t.after(() => rmSync(parent, { recursive: true }))
  const root = join(parent, 'skill')
  mkdirSync(root)
  for (const [path, contents] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), contents, { mode: path.startsWith('scripts/') ? 0o755 : 0o644 })
  }
  return { parent, root }
}

const file = (path: string, size = 1): FolderEntry => ({ path, kind: 'file', size })

function plan(...entries: FolderEntry[]) {
  const { take, skipped } = planSkillFolder([file('SKILL.md'), ...entries])
  return {
    taken: take.slice(1).map(({ path }) => path),
    skipped: skipped.map(({ path, reason }) => `${path} ${reason}`),
  }
}

test('a skill comes in whole, without what is hidden, too large or outside its folder', async (t) => {
  const { parent, root } = skillFolder(t, {
    'SKILL.md': '# Skill',
    'assets/form.bin': Buffer.from([0, 255, 128]),
    'scripts/run': 'run',
    '.git/config': 'secret',
    'large.bin': Buffer.alloc(2 * MIB + 1),
  })
  writeFileSync(join(parent, 'private'), 'secret')
  linkSync(join(parent, 'private'), join(root, 'hardlink.txt'))
  symlinkSync(parent, join(root, 'outside'))

  assert.deepEqual(await readChosenSkillFolder(root), {
    files: [
      { path: 'SKILL.md', base64: btoa('# Skill'), executable: false },
      { path: 'assets/form.bin', base64: 'AP+A', executable: false },
      { path: 'scripts/run', base64: btoa('run'), executable: true },
    ],
    skipped: [
      { path: '.git/', reason: 'hidden' },
      { path: 'hardlink.txt', reason: 'link' },
      { path: 'large.bin', reason: 'large' },
      { path: 'outside', reason: 'link' },
    ],
    skippedCount: 4,
  })
  assert.deepEqual(await readChosenSkillFolder(parent), { error: 'missing' })
  symlinkSync(root, join(parent, 'shortcut'))
  assert.deepEqual(await readChosenSkillFolder(`${parent}/shortcut/`), { error: 'missing' })
  await assert.rejects(readChosenSkillFolder(join(parent, 'gone')), { code: 'ENOENT' })
})

test('instructions may have 2 MiB and no more', async (t) => {
  const { root } = skillFolder(t, { 'SKILL.md': Buffer.alloc(2 * MIB) })
  const whole = await readChosenSkillFolder(root)
  assert.ok('files' in whole)
  assert.equal(Buffer.from(whole.files[0]?.base64 ?? '', 'base64').length, 2 * MIB)
  appendFileSync(join(root, 'SKILL.md'), '!')
  assert.deepEqual(await readChosenSkillFolder(root), { error: 'too-large' })
})

test('the walk ends at 4096 entries, and 20 skipped ones are told', async (t) => {
  const { root } = skillFolder(t, { 'SKILL.md': '' })
  mkdirSync(join(root, 'many'))
  for (let index = 0; index < 4094; index += 1) writeFileSync(join(root, 'many', `.${index}`), '')
  const answer = await readChosenSkillFolder(root)
  assert.ok('files' in answer)
  assert.deepEqual([answer.files.length, answer.skipped.length, answer.skippedCount], [1, 20, 4094])
  writeFileSync(join(root, 'one more'), '')
  assert.deepEqual(await readChosenSkillFolder(root), { error: 'too-many' })
})

test('a file that changed since it was listed is not read', async (t) => {
  const changes: Record<string, (path: string, parent: string) => void> = {
    grown: (path) => appendFileSync(path, '!'),
    'linked elsewhere': (path, parent) => linkSync(path, join(parent, 'other')),
    'replaced by another': (path, parent) => {
      writeFileSync(join(parent, 'other'), 'text')
      renameSync(join(parent, 'other'), path)
    },
    'replaced by a link': (path, parent) => {
      renameSync(path, join(parent, 'other'))
      symlinkSync(join(parent, 'other'), path)
    },
    'in a folder replaced by a link': (path, parent) => {
      renameSync(dirname(path), join(parent, 'other'))
      symlinkSync(join(parent, 'other'), dirname(path))
    },
  }
  for (const [name, change] of Object.entries(changes)) {
    const { parent, root } = skillFolder(t, { 'docs/a.md': 'text' })
    const path = join(root, 'docs/a.md')
    const listed = lstatSync(path, { bigint: true })
    assert.equal(String(await readListedFile(path, listed)), 'text')
    change(path, parent)
    await assert.rejects(readListedFile(path, listed), /Skill file changed|ELOOP/, name)
  }
})

test('only names that are safe on every system come in', () => {
  const problems: [path: string, problem: string | null, folder?: boolean][] = [
    ['docs/CON', 'name'],
    ['lpt¹.txt', 'name'],
    ['console.txt', null],
    ['a:b', 'name'],
    ['a\\b', 'name'],
    ['../a', 'name'],
    ['a//b', 'name'],
    ['a.', 'name'],
    ['a ', 'name'],
    ['é'.repeat(128), 'name'],
    ['.env', 'hidden'],
    ['__PYCACHE__', 'generated', true],
    ['1/2/3/4/5/6/7/8', null],
    ['1/2/3/4/5/6/7/8', 'deep', true],
    ['1/2/3/4/5/6/7/8/9', 'deep'],
  ]
  for (const [path, problem, folder] of problems) assert.equal(skillFilePathProblem(path, folder), problem, path)
})

test('of files that would fall together on another system, the first comes in', () => {
  const { taken, skipped } = plan(
    file('skill.md'),
    file('readme.md'),
    file('README.md'),
    file('docs/b.md'),
    file('Docs/a.md'),
    file('readme.MD/c.md'),
    file('caf\u00e9'),
    file('cafe\u0301'),
  )
  assert.deepEqual(taken, ['README.md', 'cafe\u0301', 'Docs/a.md'])
  assert.deepEqual(skipped, [
    'caf\u00e9 duplicate',
    'readme.md duplicate',
    'skill.md duplicate',
    'docs/b.md duplicate',
    'readme.MD/c.md duplicate',
  ])
})

test('a full import still takes smaller files that fit, up to 200', () => {
  const large = Array.from({ length: 8 }, (_, index) => file(`${index}`, 2 * MIB))
  assert.deepEqual(plan(...large, file('small')).skipped, ['7 full'])
  const many = plan(...Array.from({ length: 201 }, (_, index) => file(`${index}`)))
  assert.deepEqual([many.taken.length, many.skipped.length], [199, 2])
})

test('a skipped folder speaks for all that is in it', () => {
  const folder: FolderEntry = { path: 'venv', kind: 'folder', size: 0 }
  const submodule: FolderEntry = { path: 'lib', kind: 'submodule', size: 0 }
  assert.deepEqual(plan(file('venv/a'), folder, submodule), {
    taken: [],
    skipped: ['lib submodule', 'venv/ generated'],
  })
})
