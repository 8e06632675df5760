import assert from 'node:assert/strict'
import { after, before, mock, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { CaptureRequest } from '../../../platform/profiles.ts'
import type { Display } from '../../../platform/windows.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { installDisplayCapture } from './display-capture.ts'

const OWN = 'http://127.0.0.1:8799/'
const complaints = mock.method(console, 'error', () => {})
before(() => setLocalOrigin('http://127.0.0.1:8799'))
after(() => setLocalOrigin(undefined))

const display = (id: string): Display => {
  const box = { x: 0, y: 0, width: 800, height: 600 }
  return { id, box, workArea: box, scale: 1 }
}

async function start({ platform = 'linux', session = 'x11', displays = [display('7'), display('8')] } = {}) {
  const { shell, inside, openPage } = createMemoryShell({ displays: displays as [Display, ...Display[]] })
  const clock = createMadeUpClock()
  const capture = installDisplayCapture({
    ...shell,
    platform: platform as NodeJS.Platform,
    env: { XDG_SESSION_TYPE: session },
    clock,
  })
  capture.watch(shell.profiles.get())
  const page = inside(await openPage(OWN))
  return { shell, clock, capture, page, openPage: async (url: string) => inside(await openPage(url)) }
}

test('one announcement lets one request through, for five seconds', async () => {
  const { clock, capture, page } = await start()
  assert.equal(page.callNow('screen:preview-intent'), true)
  assert.deepEqual(await page.captureScreen(), { screen: 'screen:7' })
  assert.equal(await page.captureScreen(), undefined)

  page.callNow('screen:preview-intent')
  await clock.pass(5_000)
  assert.deepEqual(await page.captureScreen(), { screen: 'screen:7' })
  page.callNow('screen:preview-intent')
  await clock.pass(5_001)
  assert.equal(await page.captureScreen(), undefined)
  assert.equal(capture.previews(), 4)
})

test('a request that isn’t as announced is refused, and uses the announcement up', async () => {
  const { page } = await start()
  const refused: [string, Partial<CaptureRequest>][] = [
    ['screen:preview-intent', { gesture: false }],
    ['screen:preview-intent', { video: false }],
    ['screen:preview-intent', { audio: true }],
    ['screen:preview-intent', { origin: 'https://elsewhere.example' }],
    ['meeting:audio-intent', { audio: false }],
  ]
  for (const [channel, wants] of refused) {
    page.callNow(channel)
    assert.equal(await page.captureScreen(wants), undefined)
    assert.equal(await page.captureScreen({ audio: channel === 'meeting:audio-intent' }), undefined)
  }
})

test('other servers’ pages can announce nothing', async () => {
  const { openPage } = await start()
  const page = await openPage('https://elsewhere.example/')
  assert.equal(page.callNow('screen:preview-intent'), false)
  assert.equal(await page.captureScreen(), undefined)
})

test('each system picks the screen its own way, and guesses none', async () => {
  const pair = [display('1'), display('2')]
  for (const [platform, session, displays, expected] of [
    ['linux', 'x11', pair, 'screen:1'],
    ['linux', 'wayland', [display('1')], 'screen:1'],
    ['linux', 'wayland', pair, undefined],
    ['linux', 'tty', pair, undefined],
    ['darwin', '', pair, 'screen:1'],
    ['win32', '', [display('1')], undefined],
  ] as const) {
    const { page } = await start({ platform, session, displays: [...displays] })
    page.callNow('screen:preview-intent')
    assert.equal((await page.captureScreen())?.screen, expected, `${platform} ${session}`)
    page.callNow('meeting:audio-intent')
    assert.deepEqual(await page.captureScreen({ audio: true }), { screen: 'screen:1', sound: true })
  }
  const last = complaints.mock.calls.at(-1)?.arguments[0]
  assert.equal(last, '[screen-preview] rejected wayland source set (2 candidates)')
})

test('under X11 several screens without the primary one, or none that answer, are refused', async () => {
  const { shell, page } = await start()
  const sources = await shell.desk.screens({ width: 0, height: 0 })
  const strangers = sources.map((source) => ({ ...source, displayId: '' }))
  shell.desk.screens = async () => strangers
  page.callNow('screen:preview-intent')
  assert.equal(await page.captureScreen(), undefined)
  shell.desk.screens = () => Promise.reject(new Error('no display'))
  page.callNow('screen:preview-intent')
  assert.equal(await page.captureScreen(), undefined)
})
