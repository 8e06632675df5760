import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { englishText } from '../../ground/words/native-text.ts'
import { htmlCopyName, OPEN_HTML_MAX_BYTES, openHtmlCopy } from './html-copy.ts'

let root: string
let dir: string
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'html-copy-'))
  dir = join(root, 'open-html')
})
afterEach(() => rmSync(root, { recursive: true }))

test('a copy’s name is harmless on every system', () => {
  const cases = {
    'C:\\x\\Report.HTM': 'Report.htm',
    'a<b>:c?.txt': 'abc.txt.html',
    '..': 'page.html',
    'CON.html': '_CON.html',
    nul: '_nul.html',
    'com1.report.htm': '_com1.report.htm',
    'Lpt9.HTML': '_Lpt9.html',
    'console.html': 'console.html',
    'a\u0000\nb\u007f ': 'ab.html',
    [`${'x'.repeat(90)}.html`]: `${'x'.repeat(80)}.html`,
  }
  for (const [name, safe] of Object.entries(cases)) assert.equal(htmlCopyName(name), safe)
  assert.equal(htmlCopyName(undefined), 'page.html')
})

test('a page’s text opens as a private copy of its own, and day-old copies go', async () => {
  mkdirSync(join(dir, 'p-old'), { recursive: true })
  mkdirSync(join(dir, 'kept'))
  writeFileSync(join(dir, 'p-file'), '')
  const yesterday = Date.now() / 1000 - 25 * 60 * 60
  for (const name of ['p-old', 'kept', 'p-file']) utimesSync(join(dir, name), yesterday, yesterday)

  const opened: string[] = []
  const open = async (path: string) => String(opened.push(path) && '')
  assert.equal(await openHtmlCopy('<p>é', '../../evil/report.html', { dir, open, t: englishText.t }), true)
  const [file = ''] = opened
  assert.deepEqual([dirname(dirname(file)), basename(file)], [dir, 'report.html'])
  assert.equal(readFileSync(file, 'utf8'), '\uFEFF<p>é')
  assert.equal(statSync(file).mode & 0o777, 0o600)
  assert.deepEqual(readdirSync(dir).sort(), ['kept', 'p-file', basename(dirname(file))].sort())
})

test('what can’t be opened says so, before anything is written', async () => {
  const needs = { dir, open: async () => 'No application', t: englishText.t }
  await assert.rejects(openHtmlCopy(7, 'x', needs), /Nothing to open/)
  const source = 'é'.repeat(OPEN_HTML_MAX_BYTES / 2)
  await assert.rejects(openHtmlCopy(`${source}x`, 'x', needs), /too large/)
  assert.deepEqual(readdirSync(root), [])
  await assert.rejects(openHtmlCopy(source, 'x', needs), { message: 'No application' })
})
