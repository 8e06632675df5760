import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { RunningPlace } from '../../../../../server/machine.ts'
import { passBetween } from '../../../../../test/support/pass-between.ts'
import type { OwnerSession } from '../../../../cloud/sessions/owner-session.ts'
import { letGo } from '../../let-go.ts'
import type { Pass } from '../../pass.ts'
import { CONNECTIONS_ROUTE, type ConnectionList, parseConnections } from './listing.ts'
import { sendConnections } from './send-connections.ts'

const SIGN_IN = `${CONNECTIONS_ROUTE}/mcp/files/sign-in`

async function between(t: TestContext) {
  const two = await passBetween(t)
  const put = async (at: string, body: object, place: OwnerSession = two.here) => {
    const [method = '', route = ''] = at.split(' ')
    const answer = await place.call(method, route, body)
    assert.equal(answer.status, 200, at)
    return answer.body
  }
  let before = 0
  return {
    ...two,
    put,
    addServer: async (name: string, server: object = { command: 'npx' }, place = two.here) => {
      await put('POST /api/mcp/servers', { name, ...server }, place)
      await put(`PATCH /api/mcp/servers/${name}`, { enabled: true }, place)
    },
    async go(given: Partial<Pass> = {}) {
      const pass = await two.pass(given)
      before = two.to.asked().length
      const sending = sendConnections(pass, { clock: two.clock })
      await two.clock.pass(10_000)
      return { pass, name: await sending, ...pass.result }
    },
    /** What the Cloud was asked to change. */
    writes: () =>
      two.to
        .asked()
        .slice(before)
        .flatMap(({ method, url }) => (method === 'GET' ? [] : `${method} ${url.replace(/\?.*/, '?')}`)),
    listed: async (place: OwnerSession) => (await place.call('GET', CONNECTIONS_ROUTE)).body as ConnectionList,
    /** Signs an MCP server in, or refreshes its sign-in. */
    signIn: (value: string, place = two.from, name = 'files') => {
      const { digest } = secretsAt(place, name)
      const route = `${CONNECTIONS_ROUTE}/mcp/${name}/sign-in?replaces=${digest}`
      return put(`PUT ${route}`, { refresh: value }, place === two.from ? two.here : two.there)
    },
    /** Which sign-in either side has. */
    held: (name = 'files') => [two.from, two.to].map((place) => secretsAt(place, name).connection.mcp.signIn?.refresh),
  }
}
const secretsAt = ({ answerPrivately }: RunningPlace, name: string) =>
  answerPrivately({ kind: 'connection', id: `mcp:${name}` }) as {
    readonly connection: { readonly mcp: { readonly server: Server; readonly signIn?: { readonly refresh: string } } }
    readonly digest?: string
  }
interface Server {
  readonly runsOn?: { readonly label: string }
}

test('apps and keys go in their order, each whole and once', async (t) => {
  const { put, addServer, go, writes, listed, there, to } = await between(t)
  await addServer('files', { command: 'npx', args: ['-y', 'files'], env: { TOKEN: 'vault:s1' }, vaultKeys: ['s1'] })
  await put(`POST ${CONNECTIONS_ROUTE}/connected-apps`, { userId: 'ana', apps: ['gmail'] })
  await put(`PUT ${CONNECTIONS_ROUTE}/email`, { accounts: [{ address: 'ana@example.com' }] })
  await put('PATCH /api/config', { openrouter: { key: 'k1' } })

  const { pass, name, ...result } = await go()
  assert.deepEqual(writes(), [
    `PUT ${CONNECTIONS_ROUTE}/held-keys`,
    'PATCH /api/config',
    'POST /api/mcp/servers',
    'PATCH /api/mcp/servers/files',
    `PUT ${CONNECTIONS_ROUTE}/email`,
    `POST ${CONNECTIONS_ROUTE}/connected-apps`,
  ])
  assert.deepEqual([name, result.connections, result.failed, result.notes], ['Here', 4, [], []])
  assert.deepEqual(pass.steps, [
    [1, 4],
    [2, 4],
    [3, 4],
    [4, 4],
  ])
  assert.deepEqual(to.answerPrivately({ kind: 'connection', id: 'mcp:files' }).connection, {
    mcp: {
      name: 'files',
      server: { command: 'npx', args: ['-y', 'files'], env: { TOKEN: 'vault:s1' }, enabled: true },
      signIn: undefined,
      keys: ['s1'],
    },
  })
  assert.ok((await listed(there)).engines.includes('openrouter'))

  await go()
  assert.deepEqual(writes().slice(2), ['PUT /api/mcp/servers/files', `PUT ${CONNECTIONS_ROUTE}/email`])
})

test('what follows the keys waits for their engines, unless the Cloud has credit of its own', async (t) => {
  const { put, addServer, go, to, there, listed } = await between(t)
  await put('PATCH /api/config', { openrouter: { key: 'k1' } })
  await addServer('files', { command: 'npx', vaultKeys: ['s1'] })
  const old = { ...(await listed(there)), vaultKeys: undefined }
  const wishes = [{ at: `GET ${CONNECTIONS_ROUTE}`, times: 2, answer: { status: 200, body: old } }]
  const held = { at: `PUT ${CONNECTIONS_ROUTE}/held-keys`, answer: { status: 200, body: { held: true } } }
  const order = () => to.asked().flatMap(({ method, url }) => (url.includes('/api/bots') ? [] : `${method} ${url}`))

  to.wish({ wishes: [held, ...wishes] })
  const unused = await go()
  assert.deepEqual(unused.notes, [{ kind: 'held', connection: 'openrouter' }])
  // A saved secret's name would be taken for the secret.
  assert.deepEqual([unused.failed.length, unused.failed[0]?.final, order().at(-1)], [1, undefined, 'PATCH /api/config'])

  to.wish({ wishes })
  assert.equal((await go()).failed.length, 0)
  const read = `GET ${CONNECTIONS_ROUTE}`
  assert.deepEqual(order().slice(-5), [
    'PATCH /api/config',
    read,
    read,
    'POST /api/mcp/servers',
    'PATCH /api/mcp/servers/files',
  ])
})

test('a top-up from an old copy never goes over what the Cloud has by now', async (t) => {
  const { put, go, writes, there } = await between(t)
  await put('PATCH /api/config', { openrouter: { key: 'old' }, groq: { key: 'k2' } })
  await put('PATCH /api/config', { openrouter: { key: 'new' } }, there)
  assert.equal((await go({ files: false })).connections, 1)
  assert.deepEqual(writes(), [`PUT ${CONNECTIONS_ROUTE}/held-keys`, 'PATCH /api/config'])
})

test('an MCP server that can’t run on the Cloud goes on where it can', async (t) => {
  const { addServer, go, to, listed, here } = await between(t)
  await addServer('local', { command: '/usr/bin/scan' })
  await addServer('odd', { command: 'deno' })
  await addServer('far', { command: 'npx', runsOn: { environmentId: 'e9', label: 'Attic' } })
  const { connections, notes, pass } = await go()
  assert.equal(connections, 3)
  assert.deepEqual(notes, [
    { kind: 'stayed', connection: 'local' },
    { kind: 'stayed', connection: 'odd', needs: 'deno' },
    { kind: 'stayed', connection: 'far' },
  ])
  const runsOn = (name: string) => secretsAt(to, name).connection.mcp.server.runsOn?.label
  assert.deepEqual(['local', 'odd', 'far'].map(runsOn), ['Here', 'Here', 'Attic'])

  // Once the Cloud can run it, no old mark may keep it from doing so.
  const list = await listed(here)
  const json = async (route: string) =>
    route === CONNECTIONS_ROUTE ? { ...list, connections: [{ ...list.connections[1], launcher: 'npx' }] } : {}
  assert.equal((await go({ source: { ...pass.source, json } })).notes.length, 0)
  assert.equal(runsOn('odd'), undefined)
})

test('a sign-in that refreshes itself is handed over at the end, and let go of when the move switches', async (t) => {
  const { addServer, signIn, go, held, pass, record } = await between(t)
  await addServer('files')
  await signIn('first')
  await go()
  assert.deepEqual(held(), ['first', undefined])
  await go({ final: true })
  assert.deepEqual(held(), ['first', 'first'])

  // The check failed, so this computer went on, and each refresh ended the copy before it.
  await signIn('second')
  await go({ final: true })
  assert.deepEqual(held(), ['second', 'second'])
  await signIn('third')
  assert.equal(await letGo(await pass()), true)
  assert.deepEqual(held(), [undefined, 'third'])
  assert.deepEqual([record.value('release'), record.value('keptThere')], [[], []])
})

test('this computer lets go of nothing that the Cloud may not have', async (t) => {
  const { addServer, signIn, go, held, pass, record, there, to } = await between(t)
  await addServer('files')
  await signIn('mine')
  to.wish({ wishes: [{ at: `PUT ${SIGN_IN}`, answer: { proxy: 502 } }] })
  assert.deepEqual(
    (await go({ final: true })).failed.map(({ key, error, final }) => [key, error, final]),
    [['mcp:files', "My Cloud did not take files's sign-in.", undefined]],
  )
  assert.equal(await letGo(await pass()), false)
  assert.deepEqual(held(), ['mine', undefined])
  to.wish({})
  assert.equal(await letGo(await pass()), true)
  assert.deepEqual(held(), [undefined, 'mine'])

  for (const place of [undefined, there]) await addServer('other', undefined, place)
  await signIn('theirs', to, 'other')
  await signIn('mine', undefined, 'other')
  assert.equal((await go({ final: true })).failed.length, 0)
  assert.deepEqual(record.value('keptThere'), ['mcp:other'])
  assert.equal(await letGo(await pass()), true)
  assert.deepEqual(held('other'), ['mine', 'theirs'])
})

test('an app’s events are collected here until the move switches, and then only on the Cloud', async (t) => {
  const { here, there, put, pass, record, to } = await between(t)
  const event = { botId: 'b1', title: 'Mail', prompt: 'Read it', enabled: true, changedAt: 1 }
  for (const place of [here, there]) await place.call('POST', '/api/bots', { id: 'b1', name: 'Scout' })
  for (const key of ['app-event:taken', 'app-event:lost']) {
    await put('PUT /api/cloud-send/kind', { v: 1, key, record: event })
    record.put('handedEvents', key, true)
  }
  await put('PUT /api/cloud-send/kind', { v: 1, key: 'app-event:taken', record: event }, there)
  const isHere = async (id: string) => (await here.call('GET', `/api/cloud-send/kind?key=app-event:${id}`)).ok

  to.wish({ wishes: [{ at: 'GET /api/cloud-send/kind', answer: { proxy: 404 } }] })
  assert.equal(await letGo(await pass()), false)
  assert.deepEqual([await isHere('taken'), await isHere('lost')], [true, true])
  to.wish({})
  assert.equal(await letGo(await pass()), true)
  assert.deepEqual([await isHere('taken'), await isHere('lost')], [false, true])
})

test('what the Cloud says no to is told by its own words, and keeps nothing else from going', async (t) => {
  const { put, addServer, go, to } = await between(t)
  for (const section of ['openrouter', 'groq', 'mistral']) await put('PATCH /api/config', { [section]: { key: 'k' } })
  await addServer('files', { command: 'npx', vaultKeys: ['s1'] })
  await put(`PUT ${CONNECTIONS_ROUTE}/email`, { accounts: [] })
  const policy = 'This workspace’s AI is managed by its organization.'
  to.wish({
    wishes: [
      { at: 'PATCH /api/config', times: 1, answer: { status: 403, body: { error: policy } } },
      { at: 'PATCH /api/config', nth: 2, times: 1, answer: { status: 503, body: {} } },
      { at: 'PATCH /api/config', nth: 3, fate: 'lost' },
      { at: `PUT ${CONNECTIONS_ROUTE}/email`, answer: { status: 404, body: {} } },
    ],
  })
  const { failed, connections } = await go()
  assert.deepEqual(
    failed.map(({ key, error, final }) => [key, error, final]),
    [
      ['key:openrouter', `My Cloud said: ${policy}`, true],
      ['key:groq', 'My Cloud did not take the groq key.', undefined],
      ['key:mistral', 'My Cloud did not answer. Try again.', undefined],
      ['email', 'My Cloud needs an update before it can take your mailboxes.', true],
    ],
  )
  assert.equal(connections, 1)
})

test('connected apps go to a Cloud that can have them, and stay out of one that has its own', async (t) => {
  const { put, go, to, here, there, record, listed } = await between(t)
  await put(`POST ${CONNECTIONS_ROUTE}/connected-apps`, { userId: 'ana', apps: ['gmail'] })
  const list = await listed(there)
  const wishList = (change: object) =>
    to.wish({ wishes: [{ at: `GET ${CONNECTIONS_ROUTE}`, answer: { status: 200, body: { ...list, ...change } } }] })
  wishList({ connections: [] })
  assert.deepEqual((await go()).failed[0], {
    key: 'composio',
    kind: 'connection',
    label: 'Apps',
    error: "My Cloud's connected apps are not ready yet. Try again in a moment.",
  })
  wishList({ managedApps: false })
  assert.equal((await go()).failed[0]?.final, true)
  to.wish({})
  await put(`POST ${CONNECTIONS_ROUTE}/connected-apps`, { userId: 'theirs', apps: ['slack'] }, there)
  const kept = await go()
  assert.deepEqual([kept.failed, kept.connections, record.value('keptThere')], [[], 0, ['composio']])
  assert.equal((await listed(here)).connections[0]?.account, 'ana')
})

test('without a list from either side, the bots go alone or nothing does', async (t) => {
  const { pass, to } = await between(t)
  const one = await pass()
  const silent = { ...one, source: { ...one.source, json: async () => ({ connections: [] }) } }
  assert.equal(await sendConnections(silent), null)
  assert.equal(one.result.failed[0]?.label, 'Apps and keys')

  const cases: [answer: { status: number; body?: object } | { proxy: number }, code: string][] = [
    [{ status: 404 }, 'outdated'],
    [{ proxy: 404 }, 'unreachable'],
    [{ status: 200, body: { connections: [] } }, 'unreachable'],
  ]
  for (const [answer, code] of cases) {
    to.wish({ wishes: [{ at: `GET ${CONNECTIONS_ROUTE}`, answer }] })
    await assert.rejects(sendConnections(await pass()), { code })
  }
})

test('a server’s list is read strictly', () => {
  const computer = { environmentId: 'e1', label: ' PC ' }
  const server = { id: 'mcp:files', kind: 'mcp', label: 'Files', launcher: 'n p x', secret: 'x' }
  const apps = { id: 'composio', kind: 'composio', label: 'Apps', installationId: 'e1' }
  const odd = [{ ...server, id: 'mcp:../etc' }, { ...server, kind: 'key' }, { ...server, label: ' ' }, null]
  const read = parseConnections({
    computer,
    connections: [server, ...odd, apps],
    engines: ['a b', 'x', 'x'],
    managedApps: true,
  })
  assert.deepEqual(JSON.parse(JSON.stringify(read)), {
    computer: { environmentId: 'e1', label: 'PC' },
    connections: [
      { id: 'mcp:files', kind: 'mcp', label: 'Files' },
      { id: 'composio', kind: 'composio', label: 'Apps' },
    ],
    engines: ['x'],
    commands: [],
  })
  assert.equal(parseConnections({ computer: { ...computer, environmentId: '../x' }, connections: [] }), undefined)
})
