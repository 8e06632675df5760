import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { createMemoryShell } from '../../platform/memory/shell.ts'
import { openTalker } from '../../server/talk/talker.ts'
import { until } from '../../test/support/app.ts'
import { createDesktopPrefs } from '../app/preferences/desktop-prefs.ts'
import { englishText } from '../ground/words/native-text.ts'
import { localOnly, setLocalOrigin } from '../pages/senders/local-origin.ts'
import type { Everywhere } from './everywhere.ts'
import { wireTalk } from './talk.ts'

const OWN = 'http://127.0.0.1:8799/'
before(() => setLocalOrigin('http://127.0.0.1:8799'))
after(() => setLocalOrigin(undefined))

/** A Mac, whose home and speaker are a test's. */
async function start() {
  const { shell, inside, openPage } = createMemoryShell()
  const now = { home: 'computer', frozen: false }
  const log: string[] = []
  const talker = openTalker(mkdtempSync(join(tmpdir(), 'talker-')))
  const talk = wireTalk({
    shell,
    env: talker.env,
    launch: { quitting: false },
    senders: { thisComputerOnly: localOnly, localOrHome: localOnly },
    switching: {
      home: { current: () => ({ kind: now.home }) },
      clean: { marker: () => ({ frozen: now.frozen }) },
    },
    appWindows: { setAside() {} },
    localServer: { request: () => new Promise(() => {}), server: { ready: true } },
    lease: { dir: () => '/data' },
    preferences: createDesktopPrefs({ read: () => ({}), write() {} }),
    isRemoteClient: () => false,
    icon: shell.pictures.fromPixels(new Uint8Array(4), { width: 1, height: 1 }),
    reveal: () => log.push('reveal'),
    openChat: (link: string) => log.push(link),
    log: (line: string) => log.push(line),
    ...englishText,
  } as unknown as Parameters<typeof wireTalk>[0] & Everywhere)
  const page = inside(await openPage(OWN))
  return {
    ...{ talk, talker, now, log, page },
    state: () => page.call('talk-shortcut:state') as Promise<{ available: boolean; enabled: boolean }>,
    /** The newest one. An older one may still fade. */
    box() {
      const [, ...boxes] = shell.windows.all()
      const window = boxes.at(-1)
      return window && inside(window.page)
    },
  }
}

test('a key calls talk while the person’s bots live here, and no page has the microphone', async () => {
  const { talk, talker, now, log, page, state, box } = await start()
  assert.equal((await state()).available, false)
  talk.homeChanged()
  now.home = 'cloud'
  await talk.start()
  assert.equal((await state()).available, false)
  now.home = 'computer'
  // They live on a server of the person's own.
  now.frozen = true
  talk.homeChanged()
  assert.equal((await state()).available, false)
  now.frozen = false
  talk.homeChanged()
  assert.equal((await state()).available, true)
  const changed = await page.call('talk-shortcut:set', { enabled: 'no', key: 7, more: 1 })
  assert.equal(Object(changed).enabled, true)

  await page.call('call:active', true)
  talker.press()
  await until('the box', box)
  assert.equal(talk.busy(), false)
  await page.call('call:active', 'yes')
  talker.press()
  await until('somebody to listen', talk.busy)
  // A page ends only what it began itself.
  await page.call('speech:stop')
  assert.equal(talk.busy(), true)
  box()?.tell('talk-panel:open')
  assert.deepEqual([talk.busy(), log], [false, ['reveal']])
  talk.close()
  await talk.stop.run()
})

test('a key that can’t be set up is told in the log alone', async () => {
  const { talk, talker, log, state } = await start()
  rmSync(talker.env.KIV_TALK_STAND_IN, { recursive: true })
  await talk.start()
  assert.match(log.join(), /^talk shortcut unavailable: ENOENT/)
  assert.equal((await state()).available, false)
  talk.close()
})
