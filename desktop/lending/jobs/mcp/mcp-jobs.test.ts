import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { until } from '../../../../test/support/app.ts'
import { createMadeUpClock } from '../../../../test/support/made-up-clock.ts'
import type { JobGrant, SharedOperation } from '../../job.ts'
import { createLentPrograms } from '../programs/lent-programs.ts'
import { doSharedOperation } from '../shared-computer-access.ts'
import { createProcessGroups } from '../terminal/process-groups.ts'
import { OWN_PORT } from './mcp-server.ts'

const NOTES = join(import.meta.dirname, '../../../../server/notes-server.ts')
const notes = (env: Readonly<Record<string, string>> = {}) => ({
  name: 'notes',
  command: process.execPath,
  args: [NOTES],
  env,
})

/** A Cloud that has MCP servers on this computer. */
function openCloud(t: TestContext) {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'mcp-')))
  const clock = createMadeUpClock()
  let running: readonly number[] = []
  const groups = createProcessGroups({ tell: (now) => (running = now) })
  const kept: boolean[] = []
  const shellPath = async () => undefined
  const programs = createLentPrograms({ groups, shellPath, keep: (isKept) => kept.push(isKept), clock })
  t.after(() => {
    groups.endAll()
    rmSync(home, { recursive: true })
  })
  async function ask(
    server: SharedOperation['server'],
    tool_name?: string,
    more: Partial<SharedOperation> = {},
    { signal = new AbortController().signal, ...grant }: Partial<JobGrant> & { signal?: AbortSignal } = {},
  ) {
    const action = tool_name === undefined ? 'mcp_tools' : 'mcp_call'
    const result = await doSharedOperation(
      {
        grant: { enabled: true, folders: [], terminal: true, cloud: {}, ...grant },
        operation: { computer_id: 'grant', action, server, tool_name, ...more },
        home,
        protectedPaths: [],
        ownPorts: [8_799],
      },
      { signal, groups, programs, shellPath },
    )
    const first = result.content?.[0]
    return { result, text: first?.type === 'text' ? first.text : '' }
  }
  const call = async (...asked: Parameters<typeof ask>) => JSON.parse((await ask(...asked)).text)
  return { home, clock, programs, kept, running: () => running, ask, call }
}

test('a program that a Cloud keeps for this computer starts once, with its own keys, and ends with all that it started', async (t) => {
  const { home, clock, programs, kept, running, ask, call } = openCloud(t)
  const server = notes({ TOKEN: 'first' })
  const { tools } = Object((await ask(server)).result)
  assert.deepEqual(
    tools.map(({ name }: { name: string }) => name),
    ['search', 'page-2'],
  )
  const caller = { botId: 'b', threadId: 't' }
  const one = await call(server, 'search', { arguments: { for: 'plan\u2028' }, caller })
  const { pid } = one
  const about = { 'marlzelk/caller': { ...caller, verified: false } }
  assert.deepEqual(one, { calls: 1, pid, folder: home, token: 'first', asked: { for: 'plan\u2028' }, about })
  assert.deepEqual(await call(server, 'search'), { calls: 2, pid, folder: home, token: 'first', asked: {} })

  const noted = t.mock.method(console, 'error', () => {}).mock
  assert.equal((await ask(notes({ TOKEN: '/first' }), 'fail')).text, 'no note for first')
  assert.equal(noted.callCount(), 0, 'what it says may quote a key')
  const next = await call(notes({ TOKEN: '/first' }), 'search')
  const quoting = notes({ TOKEN: 'SECRET-TOKEN' })
  assert.equal((await ask({ ...quoting, name: 'other' }, 'fail')).text, 'no note for …')
  assert.deepEqual([next.calls, next.pid === pid], [2, false], 'its own error leaves it running')
  await until('the end of the first', () => running().length === 2)

  await clock.pass(10 * 60_000)
  await until('the end of an idle one', () => running().length === 0)
  await call(server, 'search')
  programs.end('grant')
  await until('the end with the grant', () => running().length === 0)
  assert.deepEqual(kept, [true, false, true, true, true, false, true, false])
})

test('a program that fails is told by its name, and the next call starts it anew', async (t) => {
  const { clock, running, ask, call } = openCloud(t)
  const stop = new AbortController()
  const called = () => until('the call', () => clock.waits().includes(300_000))
  for (const [tool, text, happens] of [
    ['exit', 'notes stopped', () => {}],
    ['wait', 'notes did not answer in time', () => called().then(() => clock.pass(300_000))],
    ['wait', 'notes did not answer in time', () => called().then(() => stop.abort())],
  ] as const) {
    assert.equal((await call(notes(), 'search')).calls, 1)
    const asked = ask(notes(), tool, {}, { signal: stop.signal })
    await happens()
    assert.equal((await asked).text, text)
  }
  const TOKEN = 'KEY'
  const gone = { ...notes({ TOKEN }), command: '/srv/gone/notes' }
  assert.equal((await ask(gone)).text, 'notes could not start: notes is not on this computer')
  assert.equal((await ask({ ...notes({ TOKEN }), args: ['\0'] })).text, 'notes could not start')

  const many = { NOTES_PAGES: '10', NOTES_BYTES: '1000000' }
  assert.match((await ask(notes(many))).text, /more than 4000000 bytes/)
  assert.equal((await ask(notes({ NOTES_BYTES: '4000000' }))).text, 'notes answered with more than 3900000 bytes')
  await until('the end of both', () => running().length <= 1)
})

type Answer = (said: { id?: number; method: string }, to: ServerResponse, from: IncomingMessage) => void
async function listen(t: TestContext, answer: Answer) {
  const heard: { method: string; session: unknown; version: unknown; key: unknown }[] = []
  const server = createServer(async (from, to) => {
    const said = JSON.parse(Buffer.concat(await from.toArray()).toString())
    const { 'mcp-session-id': session, 'mcp-protocol-version': version, authorization: key } = from.headers
    heard.push({ method: said.method, session, version, key })
    if (said.id === undefined) to.writeHead(202).end()
    else answer(said, to, from)
  })
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  t.after(() => server.close())
  const { port } = server.address() as AddressInfo
  return { heard, port, at: (host = 'localhost') => web(`HTTP://${host}:${port}/mcp`) }
}
const web = (url: string, more: object = {}) => ({
  ...{ name: 'web', url, type: 'http', headers: { authorization: 'KEY' } },
  ...more,
})

test('a server that listens here is spoken to in sessions, by JSON or by events, and nothing it does holds up the bot', async (t) => {
  const { ask, clock } = openCloud(t)
  let forgets = 0
  let how = ''
  const { heard, at, port } = await listen(t, ({ id, method }, to) => {
    const reply = (result: object) => JSON.stringify({ jsonrpc: '2.0', id, result })
    if (method === 'initialize') {
      to.setHeader('mcp-session-id', `s${heard.length}`)
      to.end(reply({ protocolVersion: '2025-03-26' }))
    } else if (forgets-- > 0) to.writeHead(404).end()
    else if (how === 'events') {
      to.setHeader('content-type', 'text/event-stream')
      to.write('event: message\r\ndata: {"method":"notifications/progress"}\r\n\r\ndata: {"id":')
      to.write(`${id},\ndata: "result": {"content": [{"type": "text", "text": "by events"}]}}\n\n`)
    } else if (how === 'no events') to.setHeader('content-type', 'text/event-stream').end('data: {}\n\n')
    else if (how === 'elsewhere') to.writeHead(302, { location: '/mcp' }).end()
    else if (how === 'other') to.end('{"id": 99}')
    else if (how === 'big') to.end('x'.repeat(3_900_001))
    else if (how === 'text') to.end('hello')
    else if (how === 'no') to.end(JSON.stringify({ id, error: { message: 'not today' } }))
    else if (Number(how)) to.writeHead(Number(how)).end()
    else if (how !== 'silent') to.end(how === 'empty' ? '' : reply({ content: [{ type: 'text', text: 'by JSON' }] }))
  })
  const use = async (now: string) => {
    how = now
    return (await ask(at(), 'search')).text
  }
  assert.equal(await use('JSON'), 'by JSON')
  assert.equal(await use('events'), 'by events')
  const told = { session: 's1', version: '2025-03-26', key: 'KEY' }
  assert.deepEqual(heard, [
    { method: 'initialize', session: undefined, version: undefined, key: 'KEY' },
    ...['notifications/initialized', 'tools/call', 'tools/call'].map((method) => ({ method, ...told })),
  ])
  assert.equal(await use('no'), 'not today')
  assert.equal(heard.length, 5, 'its own error leaves the session')
  forgets = 1
  assert.equal(await use('JSON'), 'by JSON')
  forgets = 2
  assert.equal(await use('JSON'), 'web forgot its session')
  forgets = 0

  for (const [now, text] of [
    ['no events', 'ended its answer without a reply'],
    ['elsewhere', `is not answering at localhost:${port} on this computer`],
    ['other', 'sent no reply to the request'],
    ['big', 'answered with more than 3900000 bytes'],
    ['text', 'sent an answer that is not JSON'],
    ['empty', 'sent an empty answer'],
    ['401', 'refused its saved keys (HTTP 401)'],
    ['500', 'answered HTTP 500'],
  ] as const)
    assert.equal(await use(now), `web ${text}`)
  const late = use('silent')
  await until('the call', () => clock.waits().includes(300_000))
  await clock.pass(300_000)
  assert.equal(await late, 'web did not answer in time')
  assert.match((await ask(web('http://127.0.0.1:1025/'))).text, /^web is not answering at 127.0.0.1:1025 on this/)
})

test('only what the person lent is started or reached, and never what controls this computer', async (t) => {
  const { home, ask } = openCloud(t)
  const { heard, port, at } = await listen(t, (_, to) => void to.end())
  const elsewhere = "Only an MCP server at this computer's own address (127.0.0.1, localhost or ::1) can be reached"
  const browser = join(home, '.config/google-chrome-unstable')
  mkdirSync(browser, { recursive: true })
  writeFileSync(join(browser, 'DevToolsActivePort'), `${port}\n/devtools/browser/a-1`)
  for (const [server, text, grant] of [
    [notes(), 'Running commands is not enabled for this server', { terminal: false }],
    [notes(), "MCP servers run here only for the person's own Clouds", { cloud: undefined, own: true }],
    [notes(), 'Computer sharing is off', { enabled: false }],
    [web('http://192.168.0.2:19501'), elsewhere],
    [web('http://127.0.0.1.example.com:19501'), elsewhere],
    [web('http://me:key@127.0.0.1:19501'), elsewhere],
    [web('file:///etc/passwd'), elsewhere],
    [web('http://[::1]:19501', { type: 'sse' }), /older SSE transport/],
    [web('http://127.0.0.1'), OWN_PORT],
    [web('https://localhost:443'), OWN_PORT],
    [web('http://[::1]:1023'), OWN_PORT],
    [web('http://127.0.0.1:8799'), OWN_PORT],
    [at('127.0.0.1'), OWN_PORT],
  ] as const) {
    const said = (await ask(server, undefined, {}, grant)).text
    if (typeof text === 'string') assert.equal(said, text)
    else assert.match(said, text)
  }
  assert.deepEqual(heard, [])
})
