import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { sendBetween } from '../../../test/support/send-between.ts'
import { createCarriers } from './carriers/carriers.ts'

const CHATS = 300
const FILES = 30

test('everything of the person’s arrives at an empty Cloud, and what only one place may hold is there alone', async (t) => {
  const { from, to, here, there, clock, start, file } = await sendBetween(t, createCarriers())
  const asked = async (at: string, body?: object, place = here) => {
    const [method = '', route = ''] = at.split(' ')
    const answer = await place.call(method, route, body)
    assert.ok(answer.ok, `${at} ${JSON.stringify(answer.body)}`)
    return answer.body as Record<string, unknown>
  }
  for (const id of ['scout', 'juno']) await asked('POST /api/bots', { id, name: id })
  await asked('PATCH /api/config', { openrouter: { key: 'hush-key' } })
  await asked('POST /api/mcp/servers', { name: 'files', command: 'npx', env: { TOKEN: 'hush-token' } })
  await asked('PATCH /api/mcp/servers/files', { enabled: true })
  await asked('PUT /api/cloud-connections/mcp/files/sign-in', { refresh: 'hush-sign-in' })
  await asked('POST /api/routines', { id: 'r1', botId: 'scout', title: 'Daily', prompt: 'Look.', every: 86_400_000 })
  const event = { botId: 'juno', title: 'Mail', prompt: 'Read it.', enabled: true, changedAt: 1 }
  await asked('PUT /api/cloud-send/kind', { v: 1, key: 'app-event:e1', record: event })
  await asked('PUT /api/bots/scout/memory/file', { path: 'notes.md', text: 'one\ntwo' })
  for (let at = 0; at < FILES; at += 1) {
    const path = join(from.dataDir, `workspaces/scout/deep-${at % 3}/${at}.bin`)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, Buffer.alloc(at * 1_000, at))
  }
  for (let at = 0; at < CHATS; at += 1)
    await asked(`POST /api/bots/${at % 2 ? 'scout' : 'juno'}/messages`, { text: `Hello ${at}`, threadId: `t${at}` })
  await clock.pass(60_000)

  const { send, check, letGo } = await start({ clock })
  const first = await send({ reason: 'move' })
  assert.deepEqual([first.result.failed, first.result.connections], [[], 2])
  const eventThere = () => there.call('GET', '/api/cloud-send/kind?key=app-event:e1')
  assert.equal((await eventThere()).status, 404)
  const last = await send({ reason: 'move', final: true })
  assert.deepEqual(last.result.failed, [])
  assert.equal((await eventThere()).ok, true)
  const found = await check()
  assert.ok(found.ok, JSON.stringify(found))

  const writes = to.asked().filter(({ method }) => method !== 'GET')
  const at = (method: string, url: string) => writes.findIndex((one) => one.method === method && one.url === url)
  assert.ok(at('PATCH', '/api/config') < at('POST', '/api/bots'))
  const { routines } = (await asked('GET /api/routines', undefined, there)) as { routines: { enabled: boolean }[] }
  assert.deepEqual(
    routines.map(({ enabled }) => enabled),
    [false],
  )
  const files = (dataDir: string) =>
    readdirSync(join(dataDir, 'workspaces'), { recursive: true, withFileTypes: true })
      .filter((one) => one.isFile())
      .map(({ parentPath, name }) => [name, readFileSync(join(parentPath, name), 'base64')])
      .sort()
  assert.deepEqual(files(to.dataDir), files(from.dataDir))
  assert.doesNotMatch(readFileSync(file, 'utf8'), /hush/)

  assert.equal(await letGo(), true)
  assert.equal((await here.call('GET', '/api/cloud-send/kind?key=app-event:e1')).status, 404)
  const signIns = [from, to].map((place) => place.answerPrivately({ kind: 'connection', id: 'mcp:files' }).digest)
  assert.deepEqual(
    signIns.map((digest) => typeof digest),
    ['undefined', 'string'],
  )
})
