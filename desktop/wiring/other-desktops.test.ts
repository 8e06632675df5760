import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { IsAnothers } from '../../platform/children.ts'
import { createMemoryShell } from '../../platform/memory/shell.ts'
import type { AppWindow } from '../../platform/windows.ts'
import { englishText } from '../ground/words/native-text.ts'
import { setLocalOrigin } from '../pages/senders/local-origin.ts'
import { wireAndroidPhone } from './android-phone.ts'
import type { Everywhere } from './everywhere.ts'
import { wireOtherDesktops } from './other-desktops.ts'

const OWN = 'http://127.0.0.1:8799/'
before(() => setLocalOrigin('http://127.0.0.1:8799'))
after(() => setLocalOrigin(undefined))

async function start({ env = {}, isAnothers = () => false }: { env?: object; isAnothers?: IsAnothers } = {}) {
  const { shell: made, inside, openPage } = createMemoryShell()
  const shell = { ...made, isAnothers }
  const open = async (url: string) => {
    const page = await openPage(url)
    return { page: inside(page), window: shell.windows.holding(page) as AppWindow }
  }
  const main = await open(OWN)
  const everywhere = {
    shell,
    env,
    mainWindow: { current: () => (main.window.alive() ? main.window : undefined) },
    words: { language: () => 'en' },
    ...englishText,
  } as unknown as Everywhere
  wireOtherDesktops(everywhere).watch(main.window)
  wireAndroidPhone(everywhere)
  return { main, open }
}
const slot = (contextId: string, port: number) => ({
  contextId,
  url: `http://127.0.0.1:${port}/`,
  bounds: { x: 0, y: 0, width: 100, height: 100 },
})

test('two desktops stand in the main window alone, and end with the page that opened them', async () => {
  const { main, open } = await start()
  const ask = (what: string, given?: unknown) => main.page.call(`desktop-workspace:${what}`, given)
  const early = [ask('layout', []), ask('set-interactive', null), ask('set-interactive', 'a'), ask('close', 'a')]
  assert.deepEqual(await Promise.all(early), [false, true, false, true])

  const other = await open(OWN)
  await assert.rejects(
    async () => other.page.call('desktop-workspace:open', slot('a', 6080)),
    /only to the main app window/,
  )
  const away = await open('https://elsewhere.example/')
  for (const channel of ['desktop-workspace:open', 'desktop-viewer:open', 'desktop-viewer:state-now'])
    await assert.rejects(async () => away.page.call(channel, slot('a', 6080)), /only available while using the local/)

  const ready = await ask('open', slot('a', 6080))
  assert.deepEqual(ready, { contextId: 'a', open: true, status: 'ready', interactive: false })
  const late = ask('open', slot('b', 6081))
  await main.page.follow(`${OWN}settings`)
  assert.deepEqual(Object(await late).status, 'closed')
  await assert.rejects(async () => ask('set-interactive', 'a'), /slot is not open/)
})

test('only this computer’s own page reaches the phone, and no frame inside it', async () => {
  const { main, open } = await start()
  const away = await open('https://elsewhere.example/')
  for (const page of [main.page.addFrame(OWN), away.page])
    await assert.rejects(async () => page.call('android-device:status'), /limited to the local app/)
  assert.equal(typeof Object(await main.page.call('android-device:status')).available, 'boolean')
})

test('what is typed on the phone never goes by the bridge of another user of this computer', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'bridge-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const KIV_ADB_PATH = join(folder, 'adb')
  writeFileSync(KIV_ADB_PATH, '#!/bin/sh\necho "PX1 device usb:1 model:$1$2"', { mode: 0o755 })
  const { main } = await start({ env: { KIV_ADB_PATH }, isAnothers: (_, port) => port === 5037 })
  const { devices } = Object(await main.page.call('android-device:status'))
  assert.equal(devices[0].model, '-P15037')
})
