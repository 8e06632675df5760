import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { createSettingsFile, localPageShown } from './settings-file.ts'

let desktop: ReturnType<typeof createMemoryShell>
let folder: string
let here: boolean
let requests: unknown[]
let lines: string[]
let answer: () => Response

const settings = (openPath?: () => Promise<string>) =>
  createSettingsFile({
    here: () => here,
    dataDir: () => folder,
    async request(path, { method }) {
      requests.push([method, path])
      return answer()
    },
    desk: { ...desktop.shell.desk, ...(openPath && { openPath }) },
    t: englishText.t,
    log: (line) => lines.push(line),
  })

/** Message and detail of the one box that this shows. */
async function told(shown: Promise<void>) {
  const { message, detail } = await desktop.person.answer('OK')
  await shown
  assert.deepEqual(desktop.seen.boxes, [])
  return [message, detail]
}

beforeEach(() => {
  desktop = createMemoryShell()
  folder = mkdtempSync(join(tmpdir(), 'settings-'))
  here = true
  requests = []
  lines = []
  answer = assert.fail
})

test('the settings file opens in its app, or else is shown in its folder', async () => {
  assert.deepEqual((await told(settings().open()))[0], "There's no settings file yet")
  assert.deepEqual(readdirSync(folder), [])
  const file = join(folder, 'config.json')
  writeFileSync(file, '{}')
  await settings().open()
  assert.deepEqual([desktop.seen.opened, desktop.seen.revealed], [[file], []])
  await settings(async () => 'no app').open()
  await settings(() => Promise.reject(new Error(''))).open()
  assert.deepEqual(desktop.seen.revealed, [file, file])
  assert.deepEqual(
    lines,
    ['no app', 'failed'].map((reason) => `settings file: no app opened it (${reason}); showing it in its folder`),
  )
})

test('each outcome of a reload is told in one box', async () => {
  const failed = 'Settings not reloaded'
  const kept = 'The last settings that worked are still in use.'
  const silent = `This computer's server isn't answering.\n\n${kept}`
  const cases: [string, string, string?][] = [
    [
      '{"ok":true,"applied":["features","rooms"],"restart":["instances"]}',
      'Settings reloaded',
      'Now in use: features, rooms\n\nQuit and reopen the app to use: instances',
    ],
    ['{"ok":true,"applied":[],"restart":"x"}', 'Settings reloaded', 'Nothing in the settings file changed.'],
    ['{"ok":true}', 'Settings reloaded', 'Nothing in the settings file changed.'],
    ['{"ok":false,"code":"json","error":"Line 3."}', failed, `Line 3.\n\n${kept}`],
    ['{"ok":false,"code":"missing"}', "There's no settings file yet"],
    ['no JSON', failed, silent],
  ]
  for (const [body, message, detail] of cases) {
    answer = () => new Response(body)
    const box = await told(settings().reload())
    assert.deepEqual(box, [message, detail ?? box[1]], body)
  }
  assert.deepEqual([requests[0], lines], [['POST', '/api/config/reload'], []])
  answer = () => {
    throw new Error('not running')
  }
  assert.deepEqual(await told(settings().reload()), [failed, silent])
  assert.deepEqual(lines, ['settings reload: not running'])
})

test('with another place on screen neither does anything but say so', async () => {
  here = false
  const message = "This place's settings file isn't on this computer"
  assert.equal((await told(settings().open()))[0], message)
  assert.equal((await told(settings().reload()))[0], message)
  assert.deepEqual(requests, [])
})

test('the menu is built anew only when the items turn on or off', () => {
  const { available, flipped } = settings()
  assert.deepEqual([flipped(), available(), flipped()], [true, true, false])
  here = false
  assert.deepEqual([flipped(), available(), flipped()], [true, false, false])
})

test('only this computer’s own pages count as here', () => {
  const localOrigin = 'http://127.0.0.1:8799'
  const shown = (pageUrl: string, remote = false) =>
    localPageShown({ isRemoteClient: () => remote, pageUrl, localOrigin, homePath: '/home' })
  assert.ok(shown(`${localOrigin}/chat/1`))
  for (const url of [`${localOrigin}/home?x`, 'https://cloud.test/', 'http://127.0.0.1:8800/', '', 'no address'])
    assert.equal(shown(url), false, url)
  assert.equal(shown(`${localOrigin}/`, true), false)
})
