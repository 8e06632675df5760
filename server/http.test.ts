import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import * as v from 'valibot'
import { realClock } from './clock.ts'
import { CONTROL_FILE, type ControlState, createControl, RECORD_FILE } from './control.ts'
import { createHandler, NOBODY, onceSettled, refused, row } from './http.ts'
import { listen } from './listen.ts'

const folder = mkdtempSync(join(tmpdir(), 'frame-'))
const control = createControl({ dataDir: folder, now: realClock.now })
const wish = (state: ControlState) =>
  writeFileSync(join(folder, CONTROL_FILE), JSON.stringify({ record: true, ...state }))

const notes: string[] = []
const handle = createHandler({
  rows: [
    row({ at: 'GET /notes/:id', who: 'anybody', answer: ({ path }) => ({ id: path.id }) }),
    row({ at: 'GET /notes/all', who: 'anybody', answer: () => notes }),
    row({ at: 'POST /hello', who: 'anybody', body: 'bytes', answer: ({ body }) => body.length }),
    row({
      at: 'POST /notes',
      who: ['owner'],
      body: v.object({ text: v.string() }),
      answer({ body }) {
        if (body.text === 'full') throw Object.assign(new Error('no room'), { code: 'ENOSPC' })
        return notes.includes(body.text) ? refused(409, 'it is there') : notes.push(body.text)
      },
    }),
  ],
  identify: ({ headers }) =>
    headers.authorization ? { role: headers.authorization === 'Bearer kiv_session_mine' ? 'owner' : 'member' } : NOBODY,
  control,
  clock: realClock,
  restart: () => notes.push('restarted'),
})

test('a row answers whom it is for, and every other request with a refusal that says why', async (t) => {
  let onDisk = 0
  let isFull = false
  const settled = async () => {
    if (isFull) throw Object.assign(new Error(), { code: 'ENOSPC' })
    await new Promise((done) => setImmediate(done))
    onDisk = notes.length
  }
  const server = await listen(onceSettled(handle, settled), { host: '127.0.0.1', port: 0 })
  t.after(() => server.close())
  const ask = async (at: string, body?: string, token = 'kiv_session_mine') => {
    const [method = '', path] = at.split(' ')
    const headers = { ...(token && { authorization: `Bearer ${token}` }) }
    const response = await fetch(`http://127.0.0.1:${server.port}${path}`, { method, headers, body: body ?? null })
    return [response.status, await response.json()]
  }
  wish({})
  const note = (text: unknown) => JSON.stringify({ text })
  const cases: [at: string, body: string | undefined, status: number, answer: unknown, token?: string][] = [
    ['GET /notes/a%2Fb', undefined, 200, { id: 'a/b' }],
    ['POST /notes', note('one'), 200, 1],
    ['GET /notes/all', undefined, 200, ['one']],
    ['POST /notes', note('one'), 409, { error: 'it is there' }],
    ['POST /notes', note(1), 400, { error: 'text: Invalid type: Expected string but received 1' }],
    ['POST /notes', '{', 400, { error: 'the request is not valid JSON' }],
    ['POST /notes', note('full'), 507, { error: 'the disk is full' }],
    ['POST /notes', note('two'), 401, { error: 'sign in first' }, ''],
    ['POST /notes', note('two'), 403, { error: 'this isn’t yours to do' }, 'kiv_session_other'],
    ['GET /nothing', undefined, 404, { error: 'there is no such thing here' }],
  ]
  for (const [at, body, status, answer, token] of cases)
    assert.deepEqual([...(await ask(at, body, token)), onDisk], [status, answer, notes.length], `${at} ${body}`)
  const record = readFileSync(join(folder, RECORD_FILE), 'utf8')
  assert.deepEqual([record.split('\n').length - 1, record.includes('kiv_session_')], [cases.length, false])
  isFull = true
  assert.deepEqual(await ask('POST /notes', note('three')), [507, { error: 'the disk is full' }])
})

test('a request that is too big is refused, and one that its caller calls off is no failure', async (t) => {
  const server = await listen(handle, { host: '127.0.0.1', port: 0 })
  t.after(() => server.close())
  const failures = t.mock.method(console, 'error', () => {})
  const headers = { authorization: 'Bearer kiv_session_mine' }
  const send = (body: NonNullable<RequestInit['body']>, signal: AbortSignal | null = null) =>
    fetch(`http://127.0.0.1:${server.port}/notes`, { method: 'POST', headers, body, signal, duplex: 'half' })
  assert.equal((await send(new Uint8Array(65 * 2 ** 20))).status, 413)
  const hello = { method: 'POST', body: new Uint8Array(2 ** 17) }
  for (const [signed, status] of [
    [headers, 200],
    [{}, 413],
  ] as const)
    assert.equal((await fetch(`http://127.0.0.1:${server.port}/hello`, { ...hello, headers: signed })).status, status)

  const endless = new ReadableStream({ start: (stream) => stream.enqueue(new Uint8Array(9)) })
  await assert.rejects(send(endless, AbortSignal.timeout(100)))
  assert.equal((await send('{"text":"after"}')).status, 200)
  assert.equal(failures.mock.callCount(), 0)
})

test('a request meets what a test wishes for it, and others don’t', async (t) => {
  const server = await listen(handle, { host: '127.0.0.1', port: 0 })
  t.after(() => server.close())
  t.after(() => rmSync(folder, { recursive: true }))
  const add = async (text: string) => {
    const options = {
      method: 'POST',
      headers: { authorization: 'Bearer kiv_session_mine' },
      redirect: 'manual',
    } as const
    const signal = AbortSignal.timeout(300)
    const address = `http://127.0.0.1:${server.port}/notes`
    const answer = await fetch(address, { ...options, body: JSON.stringify({ text }), signal }).catch(() => undefined)
    const body = await answer?.text().catch(() => 'broken off')
    return [answer?.status, body, notes.includes(text)]
  }
  const cases: [wish: NonNullable<ControlState['wishes']>[number], seen: unknown[]][] = [
    [{ after: 20 }, [200, /^\d+$/, true]],
    [{ fate: 'never' }, [undefined, undefined, false]],
    [{ fate: 'lost' }, [undefined, undefined, true]],
    [{ fate: 'cut' }, [200, 'broken off', true]],
    [{ fate: 'restart' }, [undefined, undefined, true]],
    [{ answer: { status: 503, body: { error: 'later' } } }, [503, '{"error":"later"}', false]],
    [{ answer: { proxy: 502 } }, [502, /<h1>/, false]],
    [{ answer: { redirect: 'http://127.0.0.1:1/' } }, [302, '', false]],
  ]
  for (const [at, [wanted, seen]] of cases.entries()) {
    wish({ wishes: [{ at: 'POST /notes', nth: 2, times: 1, ...wanted }] })
    const name = JSON.stringify(wanted)
    assert.equal((await add(`before ${at}`))[2], true, name)
    const found = await add(`meant ${at}`)
    for (const [index, part] of seen.entries())
      part instanceof RegExp ? assert.match(String(found[index]), part, name) : assert.equal(found[index], part, name)
    assert.deepEqual((await add(`after ${at}`))[0], 200, name)
  }
  assert.equal(notes.includes('restarted'), true)
})
