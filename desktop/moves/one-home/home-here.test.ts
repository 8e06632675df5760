import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createEmitter } from '../../../platform/emitter.ts'
import type { InputReport, PageEvents } from '../../../platform/pages.ts'
import { createHomeHere, readFreezeAnswer } from './home-here.ts'
import { createLastInput } from './last-input.ts'
import { copiedTo, createThisComputer } from './this-computer.ts'

/** This computer's server, which answers as it is told and keeps what it was asked. */
function madeUpHere(answers: Readonly<Record<string, unknown>> = {}) {
  const asked: string[] = []
  const local = createHomeHere({
    async request(route, { method = 'GET', json } = {}) {
      asked.push([method, route, JSON.stringify(json)].filter(Boolean).join(' '))
      const answer = answers[`${method} ${route}`]
      return answer === undefined ? new Response('', { status: 503 }) : Response.json(answer)
    },
    async holding(work) {
      asked.push('hold')
      return work().finally(() => asked.push('let go'))
    },
  })
  return { local, asked }
}

test('this computer stops, goes on and forgets its copy; only the last two bring its own copy back', async () => {
  const { local, asked } = madeUpHere({
    'POST /api/move/freeze': { frozen: true },
    'DELETE /api/move/freeze': {},
    'GET /api/move/freeze': { frozen: true, cloud: 'https://ana.test', busy: null },
  })
  assert.deepEqual(await local.freeze('https://ana.test'), { frozen: true })
  await local.unfreeze()
  await local.unfreeze({ automations: 'off' })
  assert.deepEqual(await local.marker(), { frozen: true, cloud: 'https://ana.test' })
  await assert.rejects(local.forget(), { message: "This computer's copy could not be deleted.", status: 503 })
  assert.deepEqual(asked, [
    'POST /api/move/freeze {"cloud":"https://ana.test"}',
    ...['hold', 'DELETE /api/move/freeze', 'let go'],
    ...['hold', 'DELETE /api/move/freeze {"automations":"off"}', 'let go'],
    'GET /api/move/freeze',
    ...['hold', 'POST /api/move/forget', 'let go'],
  ])
  await assert.rejects(madeUpHere({ 'GET /api/move/freeze': {} }).local.frozen(), 'no word is not a no')
})

test('work that holds the stop is told by name and kind, and any other refusal is a failure', () => {
  const answer = (status: number, body: unknown) => ({ status, ok: status < 300, body, own: true })
  for (const [body, read] of [
    [
      { busy: 'Scout', what: 'bot', error: 'busy' },
      { busy: 'Scout', what: 'bot' },
    ],
    [{ busy: '', what: 7 }, { busy: '' }],
  ]) {
    assert.deepEqual(readFreezeAnswer(answer(409, body)), read)
  }
  for (const [status, body] of [
    [409, { error: 'no' }],
    [200, { frozen: false }],
    [500, { busy: 'Scout' }],
    [200, null],
  ] as const) {
    const failure = { message: 'Marlzelk on this computer could not pause.', status }
    assert.throws(() => readFreezeAnswer(answer(status, body)), failure)
  }
})

test('this computer is known by one id as soon as its server says who it is', async () => {
  const answers: Record<string, unknown> = { 'GET /.well-known/marlzelk/environment': { label: 'Attic' } }
  const { local, asked } = madeUpHere(answers)
  const computer = createThisComputer({ local, host: () => 'h'.repeat(150) })
  assert.deepEqual([await computer.installation(), await computer.me()], [null, null])

  answers['GET /.well-known/marlzelk/environment'] = { environmentId: 'env-1', label: 'Attic' }
  answers['GET /api/cloud-connections'] = { computer: { label: '' } }
  const holder = await computer.installation()
  assert.match(holder ?? '', /^[\w-]{43}$/)
  assert.deepEqual(await computer.me(), { holder, environmentId: 'env-1', names: ['h'.repeat(120), 'Attic'] })
  const before = asked.length
  assert.equal(await computer.installation(), holder)
  assert.equal(asked.length, before, 'it never changes')

  let stored = ''
  const file = {
    read: () => JSON.parse(stored),
    write(value: unknown) {
      stored = JSON.stringify(value)
    },
  }
  const holderOn = async (machine: string | null) =>
    (await createThisComputer({ local, copy: () => copiedTo(machine, file) }).me())?.holder
  const holders = [await holderOn(null), await holderOn('old'), await holderOn('new'), await holderOn('old')]
  assert.deepEqual([...new Set(holders)], [holder, holders[2]], 'one that its folders were copied to is another')
})

test('keys and clicks count as use of the window, in each of its pages; one not watched before counts as used now', () => {
  let now = 1_000
  const pages = [createEmitter<PageEvents>(), createEmitter<PageEvents>()] as const
  let shown: (typeof pages)[number] | undefined
  const lastInput = createLastInput({ page: () => shown, now: () => now })
  const input = (type: InputReport['type']) => shown?.emit('input', { type, x: 0, y: 0 })
  assert.equal(lastInput(), 0)

  shown = pages[0]
  assert.equal(lastInput(), 1_000)
  now = 2_000
  input('mouseMove')
  assert.equal(lastInput(), 1_000)
  input('mouseDown')
  now = 3_000
  assert.equal(lastInput(), 2_000)
  shown = pages[1]
  assert.equal(lastInput(), 3_000)
  now = 4_000
  input('keyUp')
  now = 5_000
  assert.equal(lastInput(), 4_000)
})
