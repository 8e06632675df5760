import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../../test/support/made-up-clock.ts'
import { createScreenPresence, personActiveText, takesForeground } from './screen-presence.ts'
import { cuaUnavailable, helperMissing, missingPermissions } from './screen-refusals.ts'
import { LENT_SCREEN_ARGUMENTS, lentScreenArguments, lentScreenToolListing } from './screen-tools.ts'

const window = { pid: 42, window_id: 7 }

test('a lent screen takes the tools and arguments that are listed, and nothing else that a Cloud sends', () => {
  const passes: [string, unknown][] = [
    ['get_desktop_state', undefined],
    ['get_window_state', { ...window, include_screenshot: true }],
    ['click', { x: 4.5, y: 1, window_id: 7, modifier: ['cmd'] }],
    ['launch_app', { bundle_id: 'org.x', urls: ['https://example.com'] }],
    ['browser_navigate', { url: 'about:blank' }],
    ['type_text', { text: 'x'.repeat(20_000) }],
    ['set_agent_cursor_motion', { glide_duration_ms: 400 }],
  ]
  for (const [name, asked] of passes) assert.deepEqual(lentScreenArguments(name, asked), { arguments: asked ?? {} })

  const NOT_LISTED = 'is not allowed on a lent screen'
  const NOT_ACCEPTED = 'has a value a lent screen does not accept'
  const refused: [string, unknown, string][] = [
    ['get_desktop_state', { screenshot_out_file: '/x' }, `get_desktop_state: screenshot_out_file ${NOT_LISTED}`],
    ['click', { x: 1, debug_image_out: '/x' }, `click: debug_image_out ${NOT_LISTED}`],
    ['click', JSON.parse('{"x": 1, "__proto__": {"y": 2}}'), `click: __proto__ ${NOT_LISTED}`],
    ['click', { constructor: 1 }, `click: constructor ${NOT_LISTED}`],
    ['click', [1], 'Tool arguments must be an object'],
    ['click', { pid: '42' }, `click: pid ${NOT_ACCEPTED}`],
    ['click', { pid: 42.5 }, `click: pid ${NOT_ACCEPTED}`],
    ['launch_app', { additional_arguments: ['-c'] }, `launch_app: additional_arguments ${NOT_LISTED}`],
    ...['/home/me', 'file:///home/me', 'steam://run'].map((url): [string, unknown, string] => [
      'launch_app',
      { urls: [url] },
      `launch_app: urls ${NOT_ACCEPTED}`,
    ]),
    ['launch_app', { urls: Array(11).fill('https://example.com') }, `launch_app: urls ${NOT_ACCEPTED}`],
    ['browser_navigate', { url: 'file:///x' }, `browser_navigate: url ${NOT_ACCEPTED}`],
    ['type_text', { text: 'x'.repeat(20_001) }, `type_text: text ${NOT_ACCEPTED}`],
    ['check_permissions', {}, 'check_permissions is not part of lent apps and screen'],
    ['toString', {}, 'toString is not part of lent apps and screen'],
  ]
  for (const [name, asked, error] of refused) assert.deepEqual(lentScreenArguments(name, asked), { error })
  assert.equal(LENT_SCREEN_ARGUMENTS.size, 31)
})

test('a Cloud’s bots see only the tools that are lent, with the arguments that may pass', () => {
  const properties = { session: { type: 'string' }, screenshot_out_file: { type: 'string' } }
  const inputSchema = { type: 'object', properties, required: ['screenshot_out_file', 'session'], title: 'x' }
  const listed = lentScreenToolListing([
    { name: 'set_config', inputSchema },
    { name: 'get_desktop_state', description: 'd', inputSchema },
    { name: 'list_apps' },
    { description: 'nameless' },
    null,
  ])
  assert.deepEqual(listed, [
    {
      name: 'get_desktop_state',
      description: 'd',
      inputSchema: {
        type: 'object',
        properties: { session: { type: 'string' } },
        required: ['session'],
        title: 'x',
        additionalProperties: false,
      },
    },
    { name: 'list_apps', inputSchema: { type: 'object', properties: {}, additionalProperties: false } },
  ])
  assert.deepEqual(lentScreenToolListing({ 0: { name: 'click' } }), [])
})

test('a call takes the foreground unless it only looks, or names a program to act in', () => {
  const foreground: [string, unknown][] = [
    ['bring_to_front', window],
    ['drag', window],
    ['click', { ...window, delivery_mode: 'foreground' }],
    ['press_key', { ...window, scope: 'desktop' }],
    ['click', { x: 1, y: 1 }],
    ['type_text', { text: 'x' }],
    ['click', undefined],
    ['click', { pid: '42' }],
  ]
  const background: [string, unknown][] = [
    ['get_window_state', undefined],
    ['move_cursor', { x: 1, y: 1 }],
    ['launch_app', { name: 'x' }],
    ['browser_click', { ref: 'x' }],
    ['click', { ...window, x: 1, y: 1 }],
    ['type_text', { ...window, delivery_mode: 'background' }],
  ]
  for (const [name, asked] of foreground) assert.ok(takesForeground(name, asked), name)
  for (const [name, asked] of background) assert.ok(!takesForeground(name, asked), name)
})

test('bots leave the mouse to whoever used it within 30 seconds, and know their own clicks from a person’s', async () => {
  const clock = createMadeUpClock()
  let idle: number | undefined = 0
  const presence = createScreenPresence({ idleSeconds: () => idle, now: clock.now })
  const point = { x: 1, y: 1 }
  assert.equal(presence.refusal('click', window), undefined)
  assert.equal(presence.refusal('click', point), personActiveText('click'))
  idle = 29
  assert.ok(presence.refusal('drag', window))
  for (const away of [30, undefined, Number.NaN]) {
    idle = away
    assert.equal(presence.refusal('drag', window), undefined)
  }

  await clock.pass(60_000)
  presence.acted('click', point)
  await clock.pass(600)
  idle = 0
  assert.equal(presence.refusal('type_text', {}), undefined, 'the touch was the bot’s own')
  await clock.pass(3_000)
  idle = 3
  assert.equal(presence.refusal('type_text', {}), undefined)
  await clock.pass(5_000)
  idle = 0
  presence.acted('click', window)
  assert.ok(presence.refusal('type_text', {}), 'a bot at work in the background hides nobody')
})

test('a bot elsewhere reads what can be done here, and nothing of this computer’s folders', () => {
  const rows: [unknown, RegExp][] = [
    ['Spawn: binaryPath /home/ana/driver; reason ENOENT', /missing or blocked\. Reinstall/],
    ['Accessibility and Screen Recording required; grant access', /needs permission/],
    ['no running cua-driver daemon', /not running/],
    [undefined, /not running/],
  ]
  for (const [reason, told] of rows) {
    assert.match(cuaUnavailable(reason, 'linux'), told)
    assert.doesNotMatch(cuaUnavailable(reason, 'linux'), /home/)
  }
  assert.match(helperMissing('win32'), /on this PC.*Windows Security/)
  assert.deepEqual(missingPermissions('Screen Recording and Accessibility required'), ['accessibility', 'screen'])
  assert.deepEqual(missingPermissions('x: Screen Recording required; y'), ['screen'])
  assert.deepEqual([missingPermissions('Accessibility is on'), missingPermissions(7)], [[], []])
})
