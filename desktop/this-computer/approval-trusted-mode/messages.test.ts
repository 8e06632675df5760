import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  type ChangeOptions,
  trustedApprovalModeCommit,
  trustedApprovalModeConfirmation,
  trustedApprovalModeRequest,
} from './messages.ts'
import { decodeTrustedApprovalModeResult } from './results.ts'

const requestId = '0f8fad5b-d9cb-469f-a165-70867728950e'
const model = { instanceId: 'claude', model: 'sonnet' }

test('a change carries exactly what was asked for', () => {
  const cases: [string, ChangeOptions, object?][] = [
    ['full', {}],
    ['auto', { acknowledgeLocalAuto: true, threadOnly: null }, { acknowledgeLocalAuto: true }],
    ['full', { threadId: 't_1' }],
    ['full', { allThreads: true }],
    ['custom', { threadOnly: true, threadId: 't1' }],
    ['auto', { threadOnly: true, threadId: 't1', refreshPermissions: true }],
    ['ask', { threadId: 't1', modelSelection: model, updateBotDefault: false }],
    ['ask', { updateBotDefault: true }, {}],
  ]
  for (const [mode, options, fields = options] of cases) {
    assert.deepEqual(trustedApprovalModeRequest(requestId, 'bot-1', mode, options), {
      type: 'approval-trusted-mode-set',
      requestId,
      botId: 'bot-1',
      mode,
      ...fields,
    })
  }
})

test('a change out of bounds is refused by its first fault', () => {
  const thread = 'invalid thread for trusted approval mode'
  const allThreads = 'invalid all-threads approval selection'
  const threadOnly = 'invalid thread-only approval selection'
  const modelSwitch = 'invalid confirmed model switch'
  const refresh = 'invalid permission refresh'
  const cases: [string, string, ChangeOptions, string][] = [
    ['../another-bot', 'full', {}, 'invalid bot id for trusted approval mode'],
    ['bot\n', 'full', {}, 'invalid bot id for trusted approval mode'],
    ['b', 'unsafe', {}, 'invalid trusted approval mode'],
    ['b', 'constructor', {}, 'invalid trusted approval mode'],
    ['b', 'auto', { acknowledgeLocalAuto: 'yes' }, 'invalid local Auto acknowledgement'],
    ...['', '../another-thread', null, 42].map((threadId) => ['b', 'full', { threadId }, thread] as never),
    ['b', 'ask', { threadId: 't' }, thread],
    ['b', 'custom', { allThreads: true }, allThreads],
    ['b', 'full', { allThreads: true, threadId: 't' }, allThreads],
    ['b', 'ask', { allThreads: true, updateBotDefault: true }, allThreads],
    ['b', 'ask', { threadOnly: true }, threadOnly],
    ['b', 'ask', { threadOnly: true, threadId: 't', updateBotDefault: true }, threadOnly],
    ['b', 'full', { threadId: 't', modelSelection: model, updateBotDefault: true }, modelSwitch],
    ['b', 'ask', { modelSelection: model, updateBotDefault: true }, modelSwitch],
    ['b', 'ask', { threadId: 't', modelSelection: model, updateBotDefault: 'yes' }, modelSwitch],
    ['b', 'ask', { threadId: 't', modelSelection: null, updateBotDefault: true }, modelSwitch],
    ['b', 'full', { threadId: 't', refreshPermissions: true }, refresh],
    ['b', 'auto', { allThreads: true, refreshPermissions: true }, refresh],
    ['b', 'full', { refreshPermissions: 'yes' }, refresh],
  ]
  for (const [botId, mode, options, message] of cases) {
    const change = () => trustedApprovalModeRequest(requestId, botId, mode, options)
    assert.throws(change, { message }, JSON.stringify([botId, mode, options]))
  }
  assert.throws(() => trustedApprovalModeRequest('request-1', 'b', 'full'), {
    message: 'invalid trusted approval-mode request id',
  })
})

test('only an elevated mode has a handshake', () => {
  assert.deepEqual(trustedApprovalModeCommit(requestId, 'b', 'custom'), {
    type: 'approval-trusted-mode-commit',
    requestId,
    botId: 'b',
    mode: 'custom',
  })
  assert.throws(() => trustedApprovalModeConfirmation(requestId, 'b', 'ask'), {
    message: 'only elevated approval modes require confirmation',
  })
})

test('an answer is read strictly, and keeps what else the server says of the bot', () => {
  const read = (fields: object) =>
    decodeTrustedApprovalModeResult({ type: 'approval-trusted-mode-result', requestId, ...fields })
  const bot = { id: 'b', approvalMode: 'full', name: 'Operator' }
  assert.deepEqual(read({ ok: true, bot }), { requestId, ok: true, bot })
  assert.deepEqual(read({ ok: false, error: ' Bot not found ', errorKey: 'constructor' }), {
    requestId,
    ok: false,
    error: 'Bot not found',
  })
  assert.deepEqual(read({ ok: false, error: ' ' }), {
    requestId,
    ok: false,
    error: 'The approval mode could not be enabled',
  })
  assert.equal(decodeTrustedApprovalModeResult({ type: 'marlzelk:other' }), null)
  assert.throws(() => read({ ok: true, bot: { ...bot, approvalMode: 'unsafe' } }), /invalid bot in/)
  assert.throws(() => read({ ok: false, error: 7 }), /invalid trusted approval-mode result error/)
})
