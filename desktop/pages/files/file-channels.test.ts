import assert from 'node:assert/strict'
import { once } from 'node:events'
import { chmodSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { beforeEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { localOnly, setLocalOrigin, thisComputerGuard } from '../senders/local-origin.ts'
import { installFileChannels } from './file-channels.ts'

const HERE = 'http://127.0.0.1:8799'
let memory: ReturnType<typeof createMemoryShell>
let isRemoteClient: boolean
let serverPort: number
const folder = (...parts: Parameters<typeof memory.shell.life.folder>) => memory.shell.life.folder(...parts)

beforeEach(() => {
  setLocalOrigin(HERE)
  memory = createMemoryShell()
  isRemoteClient = false
  serverPort = 9 // Nothing answers there.
  installFileChannels({
    shell: memory.shell,
    thisComputerOnly: thisComputerGuard(() => false),
    localOrHome: localOnly,
    isRemoteClient: () => isRemoteClient,
    serverPort: () => serverPort,
    t: englishText.t,
  })
})
const pageAt = async (url: string) => memory.inside(await memory.openPage(url))

test('a copy of a bot’s file goes where the person says, and is shown there', async () => {
  const file = join(folder('home'), '.marlzelk/report.docx')
  mkdirSync(join(file, '..'))
  writeFileSync(file, 'made by a bot')
  writeFileSync(join(folder('downloads'), 'report.docx'), 'older')
  const page = await pageAt(HERE)

  const saved = page.call('desktop:save-file', file)
  const asked = await memory.person.pick('mine.docx')
  assert.deepEqual(asked, {
    title: 'Where should the copy go?',
    message: 'Where should the copy go?',
    button: 'Save',
    startIn: folder('downloads'),
    name: 'report (2).docx',
  })
  const copy = join(folder('downloads'), 'mine.docx')
  assert.equal(await saved, copy)
  assert.equal(readFileSync(copy, 'utf8'), 'made by a bot')
  assert.deepEqual(memory.seen.revealed, [copy])

  const cancelled = page.call('desktop:save-file', file)
  await memory.person.pick()
  assert.equal(await cancelled, null)
})

test('diagnostics end where only the person can read them, and never behind a link', async () => {
  const secret = 'a'.repeat(20)
  writeFileSync(join(folder('logs'), 'server.log'), `Authorization: Bearer ${secret}\nkey sk-${secret}\n`)
  const page = await pageAt(HERE)
  const target = join(folder('documents'), 'old.txt')
  writeFileSync(target, 'x'.repeat(100_000))
  chmodSync(target, 0o644)
  const link = join(folder('documents'), 'link.txt')
  const linked = join(folder('documents'), 'linked.txt')
  writeFileSync(linked, 'precious')
  symlinkSync(linked, link)

  const refused = assert.rejects(page.call('desktop:export-diagnostics'), /ELOOP/)
  await memory.person.pick(link)
  await refused
  assert.equal(readFileSync(linked, 'utf8'), 'precious')

  const exported = page.call('desktop:export-diagnostics')
  await memory.person.pick(target)
  assert.equal(await exported, target)
  const report = readFileSync(target, 'utf8')
  assert.ok(
    report.includes('«redacted 27 chars»') && report.includes('«redacted 23 chars»') && !report.includes(secret),
  )
  assert.ok(report.endsWith('(updater log unavailable)\n'))
  assert.equal(statSync(target).mode & 0o777, 0o600)
})

test('however often a page asks, one report is saved and one window shows the logs', async () => {
  const page = await pageAt(HERE)
  const ask = (channel: string) => Promise.all([1, 2, 3].map(() => page.call(channel)))
  const reports = ask('desktop:export-diagnostics')
  await memory.person.pick()
  assert.deepEqual(await reports, [null, null, null])
  await ask('desktop:open-logs')
  await ask('desktop:open-logs')
  assert.deepEqual(memory.seen.opened, [folder('logs')])
})

test('diagnostics tell what the server says of itself', async () => {
  const answers: Record<string, object> = {
    '/api/config': { groq: { set: true } },
    '/api/diagnostics/performance': { text: '## Timings\nstart=12ms' },
  }
  const server = createServer(({ url = '' }, answer) => answer.end(JSON.stringify(answers[url])))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  serverPort = (server.address() as AddressInfo).port
  const exported = (await pageAt(HERE)).call('desktop:export-diagnostics')
  await memory.person.pick(join(folder('documents'), 'report.txt'))
  assert.match(readFileSync(String(await exported), 'utf8'), /\ngroq\.set=true\n\n## Timings\nstart=12ms\n/)
  server.close()
})

test('paths of another computer are refused, and so are pages from elsewhere', async () => {
  const page = await pageAt(HERE)
  assert.equal(await page.call('desktop:open-folder', folder('home')), 'opened')
  assert.equal(await page.call('desktop:reveal-file', '//s/x'), 'invalid')
  isRemoteClient = true
  await assert.rejects(page.call('desktop:reveal-file', '/x'), /That file is on the computer this app is connected to/)
  await assert.rejects(
    page.call('desktop:open-folder', '/x'),
    /That folder is on the computer this app is connected to/,
  )

  const other = await pageAt('https://server.example/')
  const channels = ['save-file', 'reveal-file', 'open-folder', 'open-html', 'open-logs', 'export-diagnostics']
  for (const channel of channels) await assert.rejects(other.call(`desktop:${channel}`, 'x'), /is only available while/)
})
