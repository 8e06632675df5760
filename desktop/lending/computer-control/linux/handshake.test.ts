import assert from 'node:assert/strict'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMadeUpClock } from '../../../../test/support/made-up-clock.ts'
import { askDaemon } from './ask-daemon.ts'
import { probeDaemon, validateIdentity, validateTools } from './handshake.ts'
import { ownFolder } from './made-up-driver.ts'
import { validateHealth } from './wayland-health.ts'

const identity = {
  driver_version: '0.63.3',
  contract_version: '0.9.0',
  tools_list_schema_version: '1',
  capability_version: '1',
  mcp_protocol_version: '2025-06-18',
  embedded: true,
  host_bundle_id: 'com.marlzelk.app',
  pid: 7,
}
const tools = ['type_text', 'click', 'list_apps', 'get_window_state', 'click'].map((name) => ({ name }))
const answered = (result: object) => ({ ok: true, result })
const toolList = (more: object = {}) => answered({ schema_version: '1', capability_version: '1', tools, ...more })
const codeOf = (work: () => unknown) => {
  try {
    work()
    return 'fine'
  } catch (error) {
    return `${Object(error).code}: ${(error as Error).message}`
  }
}

async function listen(t: TestContext, hear: (connection: Socket) => void): Promise<string> {
  const path = join(ownFolder(t), 'socket')
  const server = createServer((connection) => hear(connection.on('error', () => {}))).listen(path)
  t.after(() => server.close())
  await new Promise((heard) => server.on('listening', heard))
  return path
}

test('the first line of an answer counts, however it comes, and nothing that is too long, broken or missing', async (t) => {
  const says = (...parts: string[]) =>
    listen(t, async (connection) => {
      for (const part of parts) {
        connection.write(part)
        await new Promise((next) => setTimeout(next, 5))
      }
      connection.end()
    })
  assert.deepEqual(await askDaemon(await says('{"a":', '"ü"}\n{"a":2}\n'), {}), { a: 'ü' })
  await assert.rejects(askDaemon(await says('{"a":\n'), {}), { code: 'invalid-handshake' })
  await assert.rejects(askDaemon(await says('x'.repeat(200_000), 'x'.repeat(100_000), '\n'), {}), {
    code: 'handshake-too-large',
  })
  await assert.rejects(askDaemon(await says('{}'), {}), { code: 'handshake-timeout' })
  await assert.rejects(askDaemon('/nowhere', {}), { code: 'ENOENT' })
})

test('only the process that the app started counts, and only one that can do what bots need', () => {
  const judge = (change: object) => codeOf(() => validateIdentity(answered({ ...identity, ...change }), 7, '0.63.3'))
  assert.equal(judge({}), 'fine')
  assert.match(judge({ pid: 8 }), /^invalid-daemon-metadata: .*PID does not match/)
  for (const [field, value] of Object.entries({ embedded: 'true', capability_version: 1, driver_version: '0.63.4' }))
    assert.equal(judge({ [field]: value }), `incompatible-daemon: Cua Driver daemon reported an incompatible ${field}.`)
  assert.match(
    codeOf(() => validateIdentity({ ok: 'yes', result: identity }, 7, '0.63.3')),
    /could not be verified/,
  )

  assert.deepEqual(validateTools(toolList()), ['click', 'get_window_state', 'list_apps', 'type_text'])
  const some = toolList({ tools: [{ name: 'list_apps' }, {}, { name: 'get_window_state' }] })
  assert.match(
    codeOf(() => validateTools(some)),
    /missing required tools: click, type_text\.$/,
  )
  assert.match(
    codeOf(() => validateTools(toolList({ schema_version: 1 }))),
    /^invalid-tool-surface/,
  )
})

test('a daemon has ten seconds to answer, and its last trouble is told', async () => {
  const clock = createMadeUpClock()
  const start = { socketPath: '', pid: 7, session: 'x11', driverVersion: '0.63.3', clock } as const
  let isUp = false
  const slow = probeDaemon({
    ...start,
    async ask(_, request) {
      if (!isUp) throw new Error('nobody there')
      return Object(request).method === 'list' ? toolList() : answered(identity)
    },
  })
  await clock.pass(3_000)
  isUp = true
  await clock.pass(75)
  assert.equal((await slow).tools.length, 4)

  const wrong = probeDaemon({ ...start, ask: async () => answered({ ...identity, pid: 9 }) })
  const told = assert.rejects(wrong, { code: 'invalid-daemon-metadata' })
  await clock.pass(10_100)
  await told
})

test('on Wayland, the person reads which part of the desktop the driver doesn’t reach', () => {
  const names = ['ax_capability', 'screen_capture_capability', 'wayland_backend']
  const judge = (checks: object[], { compositor = 'gnome-mutter', overall = 'ok', at = 'structuredContent' } = {}) => {
    const all = [...names.map((name) => ({ name, status: 'pass', message: '' })), ...checks]
    const last = new Map(all.map((check) => [Object(check).name, check]))
    const report = {
      schema_version: '1',
      platform: 'linux',
      driver_version: '0.63.3',
      overall,
      checks: [...last.values()],
    }
    return codeOf(() => validateHealth(answered({ [at]: report }), '0.63.3', compositor as never)).split(':')[0]
  }
  const backend = (more: object) => [{ name: 'wayland_backend', status: 'skip', message: '', ...more }]
  assert.equal(judge([]), 'fine')
  assert.equal(judge([], { at: 'structured_content' }), 'fine')
  assert.equal(judge([], { overall: 'degraded' }), 'wayland-health-failed')
  assert.equal(judge([{ name: 'ax_capability', status: 'fail', message: '', hint: '' }]), 'at-spi-unavailable')
  assert.equal(judge([{ name: 'ax_capability', status: 'fail', message: '' }]), 'invalid-health-report')
  assert.equal(judge(backend({ hint: 'the Portal is off' })), 'wayland-portal-unavailable')
  assert.equal(judge(backend({ hint: 'the Portal is off' }), { compositor: 'hyprland' }), 'wayland-health-failed')
  assert.equal(judge(backend({ message: 'no WinRects' })), 'wayland-helper-required')
})
