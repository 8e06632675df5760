import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { localOnly, setLocalOrigin, thisComputerGuard } from '../senders/local-origin.ts'
import { CLIPBOARD_TEXT_MAX_CHARS, writeClipboardText } from './clipboard-write.ts'
import { type ComputerChannelNeeds, installComputerChannels } from './computer-channels.ts'

const HERE = 'http://127.0.0.1:8799/'
const CLOUD = 'https://cloud.example/'
const programs = process.env.PATH
let memory: ReturnType<typeof createMemoryShell>
let main: AppWindow | undefined

function install(system: Partial<ComputerChannelNeeds> = {}) {
  memory = createMemoryShell()
  installComputerChannels({
    shell: memory.shell,
    mainWindow: () => main,
    thisComputerOnly: thisComputerGuard(({ page }) => page.url() === CLOUD),
    localWorkspaceOnly: localOnly,
    permissions: () => undefined,
    t: englishText.t,
    ...system,
  })
}
beforeEach(() => {
  setLocalOrigin('http://127.0.0.1:8799')
  install()
})
afterEach(() => {
  process.env.PATH = programs
})
const pageAt = async (url: string) => memory.inside(await memory.openPage(url))

test('a text is copied unchanged, for this computer’s page and the person’s own Cloud', async () => {
  for (const url of [HERE, CLOUD]) {
    const page = await pageAt(url)
    assert.equal(await page.call('clipboard:write-text', ` ${url}\n`), true)
    for (const text of [undefined, null, 42, {}, ['x'], '', ' \n', 'x'.repeat(CLIPBOARD_TEXT_MAX_CHARS + 1)]) {
      assert.equal(await page.call('clipboard:write-text', text), false)
    }
    assert.equal(memory.seen.clipboard, ` ${url}\n`)
  }
  const other = await pageAt('https://server.example/')
  await assert.rejects(other.call('clipboard:write-text', 'x'), /or your own Cloud$/)
  assert.equal(await writeClipboardText({ writeText: () => Promise.reject(new Error()) }, 'x'), false)
})

test('a question has to be one, and only OK says yes', async () => {
  const page = await pageAt(HERE)
  const confirm = (message: unknown) => page.call('dialog:confirm', message)
  main = undefined
  assert.equal(await confirm('Delete it?'), false)
  main = memory.shell.windows.all()[0]
  for (const message of [null, {}, '', ' ', 'x'.repeat(4097)]) assert.equal(await confirm(message), false)
  for (const [button, answer] of [
    ['OK', true],
    ['Cancel', false],
    [undefined, false],
  ] as const) {
    const message = 'x'.repeat(4096)
    const confirmed = confirm(message)
    const asked = await memory.person.answer(button)
    assert.deepEqual(asked, { kind: 'warning', message, buttons: ['OK', 'Cancel'], preferred: 1, cancel: 1 })
    assert.equal(await confirmed, answer)
  }
})

test('a command waits on the clipboard beside an empty terminal', { skip: process.platform !== 'linux' }, async () => {
  const page = await pageAt(HERE)
  const folder = mkdtempSync(join(tmpdir(), 'terminals-'))
  process.env.PATH = folder
  assert.equal(await page.call('engine:open-terminal', '  '), false)
  assert.equal(memory.seen.clipboard, undefined)
  assert.equal(await page.call('engine:open-terminal', 'install it\n'), false)
  writeFileSync(join(folder, 'konsole'), '#!/bin/sh\n', { mode: 0o755 })
  assert.equal(await page.call('engine:open-terminal', 'install it\n'), true)
  assert.equal(memory.seen.clipboard, 'install it\n')
  rmSync(folder, { recursive: true })
})

test('a link opens only where the link policy lets it', async () => {
  const page = await pageAt(CLOUD)
  const links = ['https://a.example/x', 'mailto:ada@a.example']
  for (const link of links) assert.equal(await page.call('desktop:open-external', link), true)
  await assert.rejects(page.call('desktop:open-external', 'file:///etc/passwd'), /Only web links can be opened/)
  assert.deepEqual(memory.seen.opened, links)
})

test('only a system with permissions of its own is asked for them', async () => {
  const ask = async () => {
    const page = await pageAt(HERE)
    const requests = ['perm:status', 'perm:request-mic', 'perm:open-settings', 'screen:frame']
    return Promise.all(requests.map((channel) => page.call(channel, 'constructor')))
  }
  install({ platform: 'linux' })
  assert.deepEqual(await ask(), [{ mic: 'unsupported', pageMic: 'refused' }, false, false, null])
  assert.deepEqual(memory.seen.opened, [])

  const microphone = { status: () => 'denied', ask: async () => true }
  install({ platform: 'darwin', microphone, permissions: () => ({ pageMicrophone: () => 'allowed' }) })
  const [status, granted, opened, picture] = await ask()
  assert.deepEqual([status, granted, opened], [{ mic: 'denied', pageMic: 'allowed' }, true, undefined])
  assert.match(String(picture), /^data:image\/png;base64,/)
  const section = 'x-apple.systempreferences:com.apple.preference.security'
  await (await pageAt(HERE)).call('perm:open-settings', 'mic')
  assert.deepEqual(memory.seen.opened, [`${section}?Privacy`, `${section}?Privacy_Microphone`])
})
