import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { createNativeText } from '../../ground/words/native-text.ts'
import { createDesktopPrefs } from './desktop-prefs.ts'
import type { PageKind } from './page-kinds.ts'
import { installPreferenceChannels } from './preferences-channels.ts'

/** A desktop with one page of each kind; the local one is in the main window. */
async function desktop({ config = {}, silenced = false, restarts = false } = {}) {
  const { shell, inside, openPage } = createMemoryShell()
  const file = join(mkdtempSync(join(tmpdir(), 'prefs-')), 'desktop-prefs.json')
  const preferences = createDesktopPrefs(jsonFile(file))
  const told: string[] = []
  const words = createNativeText({ system: () => 'en-US' })
  const frame = { made: undefined as boolean | undefined, restarts }
  const pages = {
    local: await openPage('http://127.0.0.1:8799/'),
    cloud: await openPage('https://cloud.example/'),
    server: await openPage('https://server.example/'),
    outside: await openPage('https://other.example/'),
    gone: await openPage('https://gone.example/'),
  }
  installPreferenceChannels({
    hub: shell.hub,
    preferences,
    pageKind({ page }) {
      if (page === pages.gone) throw new Error('destroyed')
      return (['local', 'cloud', 'server'] as PageKind[]).find((kind) => page === pages[kind])
    },
    cloudOffered: async () => true,
    localConfig: () => config,
    systemName: async () => 'Ana Sousa',
    usageData: {
      silenced: () => silenced,
      chosen() {
        told.push('usage data chosen')
        throw new Error('not ready')
      },
    },
    language: {
      words,
      relabel: () => void told.push(`words in ${words.language()}`),
      mainWindow: () => shell.windows.holding(pages.local),
      appWindows: shell.windows.all,
      tellRail: (channel, language) => void told.push(`rail ${channel} ${language}`),
    },
    frame: {
      made: () => frame.made,
      restarts: frame.restarts,
      changed: () => void told.push('frame'),
    },
    log() {},
  })
  const world = (page: keyof typeof pages) => inside(pages[page])
  return {
    preferences,
    frame,
    told,
    written: () => JSON.parse(readFileSync(file, 'utf8')),
    call: (page: keyof typeof pages, channel: string, ...values: unknown[]) => world(page).call(channel, ...values),
    show: (page: keyof typeof pages, language: unknown) => world(page).tell('desktop-language:shown', language),
    read: (channel: string) =>
      (['local', 'cloud', 'server', 'outside', 'gone'] as const).map((page) => world(page).callNow(channel)),
    heard: () =>
      Object.keys(pages).filter((page) =>
        world(page as keyof typeof pages).received.some(([channel]) => channel === 'desktop-language:changed'),
      ),
  }
}

test('each channel answers its own pages and refuses all others by name', async () => {
  const { call } = await desktop()
  const everyPage = ['desktop-notices:state', 'desktop-notices:seen', 'desktop-language:set', 'window-frame:state']
  for (const channel of [...everyPage, 'window-frame:set']) {
    for (const page of ['local', 'cloud', 'server'] as const) await call(page, channel)
    for (const page of ['outside', 'gone'] as const)
      await assert.rejects(call(page, channel), { message: new RegExp(`${channel} is only available in this app's`) })
  }
  for (const channel of ['desktop-profile:system-name', 'desktop-analytics:set']) {
    await call('local', channel)
    for (const page of ['cloud', 'server', 'outside'] as const)
      await assert.rejects(call(page, channel), { message: new RegExp(`${channel} is only available in this app's`) })
  }
})

test('a notice closed on any page is closed on all, one closed before on this computer’s page too', async () => {
  const fresh = await desktop()
  assert.deepEqual(await fresh.call('cloud', 'desktop-notices:state'), { seen: [], cloud: true })
  await fresh.call('server', 'desktop-notices:seen', 'whats-new-2026-11')
  assert.deepEqual(await fresh.call('local', 'desktop-notices:state'), { seen: ['whats-new-2026-11'], cloud: true })

  const configs: [unknown, string[]][] = [
    [{ onboarding: { hintsSeen: ['tour-finished', {}, 'whats-new-2026-11'] } }, ['whats-new-2026-11']],
    [{ onboarding: { hintsSeen: ['onboarding-cloud-v1'] } }, []],
    [{ onboarding: { hintsSeen: 'whats-new-2026-11' } }, []],
    [null, []],
  ]
  for (const [config, seen] of configs) {
    const before = await desktop({ config: config as object })
    assert.deepEqual(await before.call('server', 'desktop-notices:state'), { seen, cloud: true })
    assert.deepEqual(before.preferences.seen(), [])
  }
})

test('other servers’ pages learn that usage data is off, never that it is on, and never its id', async () => {
  const { call, read, written, told } = await desktop()
  assert.deepEqual(read('desktop-analytics:read'), [null, null, null, null, null])
  await call('local', 'desktop-analytics:set', true)
  assert.deepEqual(read('desktop-analytics:read'), [true, null, null, null, null])
  const [id, ...others] = read('desktop-analytics:id')
  assert.match(String(id), /^[\w-]{32}$/)
  assert.deepEqual(others, [null, null, null, null])
  await call('local', 'desktop-analytics:set', 'yes')
  assert.deepEqual(read('desktop-analytics:read'), [false, false, false, null, null])
  assert.equal(read('desktop-analytics:id')[0], null)
  assert.ok(!('analyticsId' in written()))
  assert.deepEqual(told, ['usage data chosen', 'usage data chosen'])

  const silent = await desktop({ silenced: true })
  silent.preferences.setAnalytics(true)
  assert.deepEqual(silent.read('desktop-analytics:read'), [false, false, false, null, null])
  assert.equal(silent.read('desktop-analytics:id')[0], null)
  assert.ok(!('analyticsId' in silent.written()))
})

test('a pick of language is kept, and told once to the other pages, the rail and the desktop’s own words', async () => {
  const { call, read, told, heard, written } = await desktop()
  assert.equal(await call('local', 'desktop-language:set', 'pt-BR'), true)
  assert.deepEqual(heard(), ['cloud', 'server', 'outside', 'gone'])
  assert.equal(await call('cloud', 'desktop-language:set', 'pt-BR'), true)
  for (const malformed of ['../../etc', '<b>', 'x'.repeat(40), 42, null, { language: 'en' }])
    assert.equal(await call('server', 'desktop-language:set', malformed), false)
  assert.deepEqual(told, ['rail desktop-language:changed pt-BR', 'words in pt-br'])
  assert.deepEqual(read('desktop-language:read'), ['pt-BR', 'pt-BR', 'pt-BR', null, null])
  // The system's language again: that is a pick as well.
  assert.equal(await call('server', 'desktop-language:set', ''), true)
  assert.equal(written().language, '')
  assert.deepEqual(told.slice(2), ['rail desktop-language:changed ', 'words in en'])
  await call('server', 'desktop-language:set', 'en')
  assert.deepEqual(told.slice(4), ['rail desktop-language:changed en'])
})

test('the desktop’s words follow the main window’s page, which is no pick', async () => {
  const { show, told, preferences } = await desktop()
  for (const page of ['cloud', 'server', 'outside', 'gone'] as const) show(page, 'de')
  for (const malformed of ['', '../../etc', 42, null, {}]) show('local', malformed)
  assert.deepEqual(told, [])
  show('local', 'pt-BR')
  show('local', 'pt')
  assert.deepEqual(told, ['words in pt-br'])
  assert.equal(preferences.language(), null)
})

test('a change of the frame says whether it waits for the next start', async () => {
  const now = await desktop()
  now.frame.made = true
  assert.deepEqual(await now.call('local', 'window-frame:set', 'off'), { on: false, restart: false })
  assert.deepEqual(now.told, ['frame'])

  const later = await desktop({ restarts: true })
  assert.deepEqual(await later.call('server', 'window-frame:set', false), { on: false, restart: false })
  later.frame.made = true
  assert.deepEqual(await later.call('local', 'window-frame:state'), { on: false, restart: true })
  assert.deepEqual(await later.call('local', 'window-frame:set', true), { on: true, restart: false })
})
