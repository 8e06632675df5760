import assert from 'node:assert/strict'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import fsp from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { withSavableFile } from './savable-file.ts'

const OUTSIDE = 'Only files created by your bots can be saved'
let home: string
let report: string
const place = (...parts: string[]) => join(home, ...parts)

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'savable-'))
  mkdirSync(place('.marlzelk/bot'), { recursive: true })
  report = place('.marlzelk/bot/report.docx')
  writeFileSync(report, 'made by a bot')
  writeFileSync(place('secret.txt'), 'the person’s own')
})
afterEach(() => rmSync(home, { recursive: true }))

const copyOf = async (path: unknown, files = fsp) => {
  const copy = place('copy')
  await withSavableFile(path, { home, files }, ({ copyTo }) => copyTo(copy))
  return readFileSync(copy, 'utf8')
}

test('only a plain file that a bot made gets through, whatever names it or links lie on the way', async () => {
  mkdirSync(place('.marlzelk-other'))
  writeFileSync(place('.marlzelk-other/x.txt'), '')
  symlinkSync(place('secret.txt'), place('.marlzelk/link.txt'))
  symlinkSync(home, place('.marlzelk/home'))
  const cases: [unknown, string][] = [
    [undefined, 'A file path is required'],
    [' \n', 'A file path is required'],
    [['/x'], 'A file path is required'],
    ['workspaces/bot/report.docx', 'That file path is invalid'],
    [`file://server${report}`, 'That file path is invalid'],
    [`file:////server/report.docx`, 'That file path is invalid'],
    [`/${report}`, 'That file path is invalid'],
    [` ${report}`, 'That file path is invalid'],
    [`${report}\0`, 'That file no longer exists'],
    [place('.marlzelk/gone.txt'), 'That file no longer exists'],
    [place('.marlzelk/bot'), 'That path is not a file'],
    [place('.marlzelk'), OUTSIDE],
    [place('secret.txt'), OUTSIDE],
    [`${place('.marlzelk')}/../secret.txt`, OUTSIDE],
    [place('.marlzelk-other/x.txt'), OUTSIDE],
    [place('.marlzelk/link.txt'), OUTSIDE],
    [place('.marlzelk/home/secret.txt'), OUTSIDE],
  ]
  for (const [path, message] of cases) await assert.rejects(copyOf(path), { message }, String(path))

  assert.equal(await copyOf(report), 'made by a bot')
  assert.equal(await copyOf(String(pathToFileURL(report)).replace('file', 'FILE')), 'made by a bot')
  renameSync(place('.marlzelk'), place('elsewhere'))
  await assert.rejects(copyOf(report), { message: OUTSIDE })
  symlinkSync(place('elsewhere'), place('.marlzelk'))
  assert.equal(await copyOf(report), 'made by a bot')
})

test('a swap while the file is being opened is noticed, a later one changes nothing', async () => {
  mkdirSync(place('private'))
  writeFileSync(place('private/report.docx'), 'the person’s own')
  const swapFolder = () => {
    renameSync(place('.marlzelk/bot'), place('.marlzelk/away'))
    symlinkSync(place('private'), place('.marlzelk/bot'))
  }
  const open = ((...given: Parameters<typeof fsp.open>) => {
    swapFolder()
    return fsp.open(...given)
  }) as typeof fsp.open
  await assert.rejects(copyOf(report, { ...fsp, open }), { message: OUTSIDE })

  await withSavableFile(place('.marlzelk/away/report.docx'), { home }, async ({ copyTo }) => {
    renameSync(place('.marlzelk/away/report.docx'), place('.marlzelk/moved'))
    symlinkSync(place('secret.txt'), place('.marlzelk/away/report.docx'))
    await copyTo(place('copy'))
  })
  assert.equal(readFileSync(place('copy'), 'utf8'), 'made by a bot')
})

test('files are told apart by their whole number', async () => {
  const open = (async (...given: Parameters<typeof fsp.open>) => {
    const file = await fsp.open(...given)
    const { ino, dev } = await file.stat({ bigint: true })
    return Object.assign(file, { stat: async () => ({ isFile: () => true, dev, ino: ino + 2n ** 60n }) })
  }) as typeof fsp.open
  await assert.rejects(copyOf(report, { ...fsp, open }), { message: 'That file changed while it was being opened' })
})

test('a copy never harms what lies at its place before it is whole', async () => {
  await withSavableFile(report, { home }, ({ copyTo }) => copyTo(report))
  assert.equal(readFileSync(report, 'utf8'), 'made by a bot')

  mkdirSync(place('folder/full'), { recursive: true })
  await assert.rejects(withSavableFile(report, { home }, ({ copyTo }) => copyTo(place('folder'))))
  assert.deepEqual(readdirSync(home).sort(), ['.marlzelk', 'folder', 'secret.txt'])
})
