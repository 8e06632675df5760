import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createNativeText } from '../../../ground/words/native-text.ts'
import { createScreenControl } from './screen-control.ts'
import { screenStatus } from './screen-status.ts'
import { askPromptWords, type DeviceWord, fixableHere, screenFixLabel, screenLine } from './screen-words.ts'

const embedded = { mode: 'embedded', socketPath: '/s', mcpCommand: 'd', mcpArgs: ['mcp'], mcpEnv: {} }
const failed = (reason: string) => ({ mode: 'unavailable', reason })
const x11 = {
  mode: 'linux-x11-supervised',
  schemaVersion: 1,
  platform: 'linux',
  enabled: true,
  status: 'ready',
  session: 'x11',
  mcp: { command: 'd', args: ['mcp'], env: {} },
}

test('the person reads why apps and screen can’t be lent, and the one thing that mends it', () => {
  const wayland = 'Local control is not available on Wayland yet. Sign out.'
  const rows: [string, object, string | null, string | null][] = [
    ['win32', embedded, null, null],
    ['linux', x11, null, null],
    ['win32', { ...embedded, mode: 'standalone' }, "Screen control isn't running on this PC", 'Start screen control'],
    ['win32', failed('not-started'), 'Screen control is starting on this PC', null],
    [
      'win32',
      failed('embedded host failed: StartupTimeout'),
      "Screen control isn't running on this PC",
      'Start screen control',
    ],
    [
      'win32',
      failed('cua-driver binary not found'),
      'Screen control is blocked: Windows Security may have stopped it',
      'Start screen control',
    ],
    [
      'darwin',
      failed('Accessibility required; grant'),
      "macOS hasn't allowed screen control yet",
      'Allow screen control…',
    ],
    [
      'linux',
      { status: 'disabled', reasonCode: 'opt-in-required' },
      'Screen control is off on this computer',
      'Turn on screen control',
    ],
    ['linux', { status: 'checking' }, 'Screen control is starting on this computer', null],
    ['linux', { reasonCode: 'linux-wayland-seat-safety-blocked', message: wayland }, wayland.slice(0, -1), null],
    [
      'linux',
      { reasonCode: 'linux-hyprland-plugin-required' },
      "Screen control isn't running on this computer",
      'Start screen control',
    ],
  ]
  const words: Record<string, DeviceWord> = { win32: 'PC', darwin: 'Mac', linux: 'computer' }
  for (const [platform, connection, line, fix] of rows) {
    const status = screenStatus({ platform, connection })
    assert.deepEqual([screenLine(status, words[platform] as DeviceWord), screenFixLabel(status)], [line, fix])
  }
  // The first call of a bot has macOS ask for what it lacks.
  assert.ok(screenStatus({ platform: 'darwin', connection: failed('Accessibility required') }).lent)
  assert.equal(screenStatus({ platform: 'win32', connection: embedded, remote: true }).reason, 'unsupported')
})

test('a bot’s question says who wants what, and why it can’t be had', () => {
  const ask = { bot: 'Scout', need: 'screen', reason: 'not-running', why: ' Fill in the invoice ' } as const
  assert.deepEqual(askPromptWords(ask, { cloud: 'My Cloud', device: 'PC' }), {
    message: "Scout on My Cloud wants to use this PC's apps and screen",
    detail: "“Fill in the invoice”\n\nScreen control isn't running on this PC.",
    buttons: ['Turn on', 'Not now'],
  })
  const { t } = createNativeText({ saved: 'pt-br' })
  const wish = { bot: 'Scout', need: 'terminal', reason: 'terminal-off' } as const
  assert.deepEqual(askPromptWords(wish, { cloud: 'My Cloud', device: 'computer', t }), {
    message: 'Scout em My Cloud quer executar comandos neste computador',
    detail: 'A execução de comandos não está ligada neste computador.',
    buttons: ['Ligar', 'Agora não'],
  })
  assert.deepEqual([fixableHere('off'), fixableHere('unsupported')], [true, false])
})

test('a start that fails says so in the log, and how it stands is answered all the same', async () => {
  const lines: string[] = []
  const control = createScreenControl({
    connection: () => failed('desktop-host-stopped'),
    request: () => Promise.reject(new Error('no')),
    log: (line) => lines.push(line),
    platform: 'win32',
  })
  assert.equal((await control.start()).reason, 'not-running')
  control.changed(failed('x'))
  assert.deepEqual(lines, ['computer control: no', 'computer control: unavailable: x'])
})
