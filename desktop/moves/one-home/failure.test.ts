import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CloudSendError } from '../cloud-send/outcome.ts'
import { failureCode, MoveError, moveFailure, safeSentence } from './failure.ts'

const limited = Object.assign(new Error('slow down'), { status: 429 })
const silent = Object.assign(new Error('no'), { name: 'TimeoutError' })

test('a failed try is filed by what stands behind it', () => {
  const cases = [
    [Object.assign(new Error(), { status: 502 }), 'copy', 'unanswered'],
    [silent, 'final', 'unanswered'],
    [new CloudSendError('session', 'no', { cause: new Error('pair', { cause: limited }) }), 'final', 'rate_limited'],
    [new CloudSendError('session', 'no', { cause: silent }), 'copy', 'unanswered'],
    [new CloudSendError('session', 'no'), 'copy', 'session'],
    [new CloudSendError('invalid', 'no'), 'final', 'refused'],
    [new CloudSendError('outdated', 'no'), 'copy', 'error'],
    [new MoveError('no', { code: 'switch_refused', status: 503 }), 'switch', 'switch_refused'],
    [limited, 'freeze', 'freeze'],
    [undefined, 'copy', 'error'],
  ] as const
  assert.deepEqual(
    cases.map(([error, phase]) => failureCode(error, phase)),
    cases.map(([, , code]) => code),
  )
})

test('failures in a row are counted from the first of them', () => {
  const first = moveFailure(silent, { phase: 'copy', last: undefined, now: 5 })
  const second = moveFailure(limited, { phase: 'final', last: first, now: 9 })
  assert.deepEqual(second, { phase: 'final', code: 'rate_limited', count: 2, since: 5, at: 9 })
})

test('a failure leaves this computer without names, addresses, paths and keys', () => {
  const id = '0f8fad5b-d9cb-469f-a165-70867728950e'
  const cases = [
    ['My Cloud said: The skill Pricing notes for Acme is too large', 'My Cloud said: …'],
    [`The file "Quarterly plan" of room ${id} failed`, `The file … of room ${id} failed`],
    [`Lost 'plan.pdf', and “this” and \`that\``, 'Lost …, and … and …'],
    ["This computer's bots can't go yet.", "This computer's bots can't go yet."],
    ['ENOENT, open /home/ana/notes.md', 'ENOENT, open …'],
    ['open C:\\Users\\Ana\\notes.md', 'open …'],
    ['Ask ana@acme.example at HTTPS://acme.example/a?b', 'Ask … at …'],
    [`Bearer kiv_${'aB3'.repeat(15)}`, 'Bearer …'],
    ['Two\n\u0007 lines ', 'Two lines'],
    ['x'.repeat(500), '…'],
    [' \n', null],
    [null, null],
  ] as const
  assert.deepEqual(
    cases.map(([given]) => safeSentence(given)),
    cases.map(([, safe]) => safe),
  )
  const long = safeSentence('Nothing here says a name. '.repeat(20)) ?? ''
  assert.ok(long.length <= 200 && long.endsWith('…'))
})
