import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  clashPath,
  cloudReserveBytes,
  foldKey,
  neverFromCloud,
  safeFolderName,
  skipped,
  validWirePath,
  windowsProblem,
} from './rules.ts'

const OCTOBER = new Date(2026, 9, 15, 12).getTime()

test('what tools and systems leave behind never travels', () => {
  for (const name of ['node_modules', '.git', 'venv', '.marlzelk-secrets']) {
    assert.ok(skipped(name, true), name)
    assert.ok(!skipped(name, false), `a file called ${name}`)
  }
  const files = ['.DS_Store', 'Thumbs.db', '~$port.docx', 'draft.TMP', 'film.crdownload', 'a.part', '.~lock.sheet.ods#']
  for (const name of [...files, '.Report.docx.kiv-sync-1a2b3c4d']) {
    assert.ok(skipped(name, false), name)
    assert.ok(!skipped(name, true), `a folder called ${name}`)
  }
  for (const name of ['src', 'Report.docx', '.~lock.sheet.ods', 'a.kiv-sync-', 'Node_Modules'])
    assert.ok(!skipped(name, name === 'src' || name === 'Node_Modules'), name)
})

test('a path that travels stays in its folder and is spelled in one way', () => {
  const good = ['a.txt', 'a/b.txt', 'Café/x.md', '\ufffd.txt', '🐝/🐝.md', '..a/b..']
  const bad = ['', '/a', 'a//b', 'a/', 'a/./b', '../a', 'a/..', 'a\\b', 'a\0b', 'Cafe\u0301.txt', 7, null]
  const unpaired = ['a\ud83d', '\udc1d\ud83d', 'x\udc1d/b']
  const turned = ['invoice\u202efdp.exe', 'a'.repeat(4_097)]
  for (const path of good) assert.ok(validWirePath(path), path)
  for (const path of [...bad, ...unpaired, ...turned]) assert.ok(!validWirePath(path), JSON.stringify(path))
})

test('nothing that tools obey comes from My Cloud, however it is written', () => {
  const never = [
    ...['.git', 'x/.git', '.GIT/config', 'repo/.git/HEAD', '.hg/hgrc', '.Claude/hooks.json', 'x/.MCP.json'],
    ...['docs/Agents.md', 'a.code-workspace', 'Node_Modules/a.js', '.VENV/bin/activate', 'x/Thumbs.db', 'a/.github/b'],
    ...['x/HEAD', 'Head', 'plan.URL', 'x/a.lnk'],
  ]
  const fine = ['report.md', 'notes/.gitignore', 'my.git/readme.md', 'Git notes.md', 'claude-notes.md', 'venv']
  for (const path of never) assert.ok(neverFromCloud(path), path)
  for (const path of fine) assert.ok(!neverFromCloud(path), path)
})

test('names that Windows can’t hold are known', () => {
  const cases = {
    'a/b:c.txt': 'characters',
    'notes./x': 'trailing',
    'notes /x': 'trailing',
    'CON.txt': 'reserved',
    'x/lpt9': 'reserved',
    'nul.tar.gz': 'reserved',
    'com¹': 'reserved',
    console: null,
    com10: null,
  }
  for (const [path, problem] of Object.entries(cases)) assert.equal(windowsProblem(path), problem, path)
})

test('a second version gets a free name beside the first', () => {
  const taken = new Set(['docs/report (PC copy, 15 Oct 2026).docx'])
  const beside = (path: string, label?: string) => clashPath(path, OCTOBER, (one) => taken.has(one), label)
  assert.equal(beside('docs/report.docx'), 'docs/report (PC copy, 15 Oct 2026 2).docx')
  assert.equal(beside('Makefile'), 'Makefile (PC copy, 15 Oct 2026)')
  assert.equal(beside('.env'), '.env (PC copy, 15 Oct 2026)')
  assert.equal(beside('a.txt', 'restored'), 'a (restored, 15 Oct 2026).txt')
  // No disk takes a name of more than 255 bytes.
  const long = beside(`${'報'.repeat(83)}.txt`)
  assert.ok(Buffer.byteLength(long) <= 255)
  assert.match(long, /^報+ \(PC copy, 15 Oct 2026\)\.txt$/)
})

test('a bot’s name becomes a folder that every system takes', () => {
  const taken = new Set(['research', 'research (2)'])
  const cases = {
    'Q3: plan?': 'Q3- plan-',
    'notes. ': 'notes',
    CON: '_CON',
    'con.d': '_con.d',
    '   ': 'Untitled',
    '.git': 'git',
    '. .Claude': 'Claude',
    Node_Modules: '_Node_Modules',
    [`${'a'.repeat(79)} b`]: 'a'.repeat(79),
    [`${'a'.repeat(79)}🐝`]: 'a'.repeat(79),
    'a/../b': 'a-..-b',
    Research: 'Research (3)',
  }
  for (const [name, safe] of Object.entries(cases)) assert.equal(safeFolderName(name, taken), safe)
})

test('names that differ in case or in how an accent is written have one key', () => {
  assert.equal(foldKey('Café/A.txt'), foldKey('cafe\u0301/a.TXT'))
})

test('My Cloud keeps two gigabytes free, or fifteen percent', () => {
  assert.equal(cloudReserveBytes(10 * 2 ** 30), 2_147_483_648)
  assert.equal(cloudReserveBytes(50 * 2 ** 30), 8_053_063_680)
})
