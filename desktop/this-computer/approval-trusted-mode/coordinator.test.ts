import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import type { Child } from '../../../platform/children.ts'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { installApprovalModeChannel } from './approval-mode-channel.ts'
import { APPROVAL_TIMEOUT_MS, createTrustedApprovalModeCoordinator } from './coordinator.ts'

type Message = { readonly type: string; readonly requestId: string; readonly [field: string]: unknown }

const NOT_ANSWERED = 'The embedded bot server did not answer the approval-mode request'
const ALL_STEPS = 'set full, confirm full, activate full, finalize full, commit full'
let shell: ReturnType<typeof createMemoryShell>
let clock: ReturnType<typeof createMadeUpClock>
let coordinator: ReturnType<typeof createTrustedApprovalModeCoordinator>

beforeEach(() => {
  shell = createMemoryShell()
  clock = createMadeUpClock()
  const t = (key: string) => `em português: ${key}`
  coordinator = createTrustedApprovalModeCoordinator({ t, clock })
})

/** A server that answers by these rules, each for one type of message; it is silent about the others. */
async function startServer(answers: Record<string, (message: Message) => object | undefined> = {}) {
  const child = shell.shell.startChild('server.ts', { name: 'server', env: {} })
  const program = shell.seen.children.at(-1) ?? assert.fail()
  child.on('message', (message) => assert.ok(coordinator.receive(child, message)))
  child.on('exit', () => coordinator.rejectProcess(child))
  await until('the start', () => child.pid)
  await settle()

  const short = ({ type }: Message) => type.replace('approval-trusted-mode-', '')
  const answer = (message: Message, fields: object) => {
    const step = short(message) === 'set' ? '' : `${short(message)}-`
    program.post({ type: `approval-trusted-mode-${step}result`, requestId: message.requestId, ...fields })
  }
  program.listen((message) => {
    const fields = answers[short(message as Message)]?.(message as Message)
    if (fields) setImmediate(() => answer(message as Message, fields))
  })
  return {
    child,
    program,
    answer,
    heard: () => program.heard as Message[],
    /** What the server was told, in short. */
    told: () => (program.heard as Message[]).map((message) => `${short(message)} ${message.mode}`).join(', '),
  }
}
const yes = () => ({ ok: true })
const steps = { confirm: yes, activate: yes, finalize: yes }
const bot = (approvalMode: unknown, ...modes: unknown[]) => ({
  ok: true,
  bot: {
    id: 'b',
    approvalMode,
    tasks: modes.map((mode, index) => ({ threadId: `t${index + 1}`, approvalMode: mode })),
  },
})
const asAsked = ({ mode }: Message) => bot(mode)

test('a bot is trusted by default once the commit has gone out, and other modes on one answer', async () => {
  const server = await startServer({ ...steps, set: asAsked })
  assert.deepEqual(await coordinator.request(server.child, 'b', 'full', { threadId: 't1' }), bot('full').bot)
  assert.equal(server.told(), ALL_STEPS)
  await coordinator.request(server.child, 'b', 'auto', { allThreads: true, acknowledgeLocalAuto: true })
  assert.equal(server.told(), `${ALL_STEPS}, set auto`)
  assert.deepEqual(clock.waits(), [])
})

test('a thread’s mode counts, not the bot’s default', async () => {
  const server = await startServer({ set: () => bot('custom', 'edits', 'ask') })
  const modelSelection = { instanceId: 'claude', model: 'sonnet' }
  const { child } = server
  await coordinator.request(child, 'b', 'edits', { threadOnly: true, threadId: 't1' })
  await coordinator.request(child, 'b', 'ask', { threadId: 't2', modelSelection, updateBotDefault: false })
  await assert.rejects(coordinator.request(child, 'b', 'ask', { threadOnly: true, threadId: 't3' }), {
    message: 'Approval-mode result did not match the request',
  })
  assert.equal(server.told(), 'set edits, set ask, set ask')
})

test('trust in threads holds only with a commit that shows it, and is taken back in the same scope otherwise', async () => {
  const thread = { threadOnly: true, threadId: 't2' }
  const everywhere = { allThreads: true }
  const cases: [object, object, boolean][] = [
    [thread, bot('ask', 'ask', 'full'), true],
    [thread, bot('full', 'full', 'ask'), false],
    [thread, { ok: false }, false],
    [everywhere, bot('full', 'full', 'full'), true],
    [everywhere, bot('full', 'full', 'ask'), false],
    [everywhere, { ok: true, bot: { id: 'b', approvalMode: 'full' } }, false],
  ]
  for (const [scope, commit, holds] of cases) {
    const set = ({ mode }: Message) => bot(mode, mode, mode)
    const server = await startServer({ ...steps, set, commit: () => commit })
    const change = coordinator.request(server.child, 'b', 'full', scope)
    if (holds) {
      assert.deepEqual({ ok: true, bot: await change }, commit)
      assert.equal(server.told(), ALL_STEPS)
    } else {
      await assert.rejects(change, { message: 'The thread approval change was not committed' })
      assert.equal(server.told(), `${ALL_STEPS}, set ask`)
      const { type, requestId, botId, mode, ...sent } = server.heard().at(-1) ?? assert.fail()
      assert.deepEqual(sent, scope)
      assert.notEqual(requestId, server.heard()[0]?.requestId)
    }
  }
})

test('a refusal is the last word and takes nothing back', async () => {
  const refused = { ok: false, error: 'The bot changed providers' }
  const atOnce = await startServer({ set: () => refused })
  await assert.rejects(coordinator.request(atOnce.child, 'b', 'full'), { message: refused.error })
  const later = await startServer({ set: asAsked, confirm: () => refused })
  await assert.rejects(coordinator.request(later.child, 'b', 'full'), { message: refused.error })
  assert.deepEqual([atOnce.told(), later.told()], ['set full', 'set full, confirm full'])
})

test('only the known sentence is said in the person’s language', async () => {
  const errorKey = 'serverError.approval.provider'
  const error = englishText.t('native.approval.provider')
  const cases = [
    [{ errorKey, error }, 'em português: native.approval.provider'],
    [{ errorKey, error: 'Changed server wording' }, 'Changed server wording'],
    [{ errorKey: 'native.approval.provider', error }, error],
    [{ error }, error],
  ] as const
  for (const [refusal, message] of cases) {
    const { child } = await startServer({ set: () => ({ ok: false, ...refusal }) })
    await assert.rejects(coordinator.request(child, 'b', 'full'), { message })
  }
})

test('doubt takes a trust back before it is told', async () => {
  const cases: [object, string][] = [
    [bot('full'), 'Approval-mode result did not match the request'],
    [{ ok: 'yes' }, 'invalid trusted approval-mode result status'],
  ]
  for (const [accepted, message] of cases) {
    const server = await startServer({ set: ({ mode }) => (mode === 'ask' ? undefined : accepted) })
    let failed = false
    const change = assert.rejects(coordinator.request(server.child, 'b', 'custom'), { message }).then(() => {
      failed = true
    })
    const revocation = await until('the revocation', () => server.heard()[1])
    await settle()
    assert.ok(!failed)
    server.answer(revocation, bot('ask'))
    await change
    assert.equal(server.told(), 'set custom, set ask')
  }
})

test('a server that stays silent is given ten seconds for the whole exchange, and an ask is never taken back', async () => {
  const server = await startServer({ set: ({ mode }) => (mode === 'full' ? bot('full') : undefined) })
  const trust = assert.rejects(coordinator.request(server.child, 'b', 'full'), {
    message: `${NOT_ANSWERED}; the pending full selection could not be cleared: ${NOT_ANSWERED}`,
  })
  await until('the handshake', () => server.heard()[1])
  await clock.pass(APPROVAL_TIMEOUT_MS - 1)
  assert.equal(server.told(), 'set full, confirm full')
  await clock.pass(1)
  assert.equal(server.told(), 'set full, confirm full, set ask')
  await clock.pass(APPROVAL_TIMEOUT_MS)
  await trust
  assert.equal(server.told(), 'set full, confirm full, set ask')
})

test('doubt about an older change never undoes the person’s newer one', async () => {
  const server = await startServer()
  const older = assert.rejects(coordinator.request(server.child, 'b', 'full'), { message: NOT_ANSWERED })
  const newer = coordinator.request(server.child, 'b', 'auto')
  server.answer(server.heard()[1] ?? assert.fail(), bot('auto'))
  await newer
  await clock.pass(APPROVAL_TIMEOUT_MS)
  await older
  assert.equal(server.told(), 'set full, set auto')
})

test('answers of another server count for nothing; the end of the asked one fails its changes at once', async () => {
  const server = await startServer()
  const other = await startServer()
  const change = coordinator.request(server.child, 'b', 'full')
  const [asked = assert.fail()] = server.heard()
  other.answer(asked, { ok: false, error: 'No.' })
  other.answer(asked, { ok: 'malformed' })
  server.answer(asked, bot('full'))
  const confirm = await until('the confirmation', () => server.heard()[1])
  other.answer(confirm, { ok: false })
  await settle()
  assert.equal(server.told(), 'set full, confirm full')
  server.program.exit()
  await assert.rejects(change, { message: 'The embedded bot server stopped' })
  await assert.rejects(coordinator.request(server.child, 'b', 'full'), { message: 'the child is gone' })
  assert.deepEqual([clock.waits(), other.told()], [[], ''])
})

test('a page reaches only a packaged app’s ready server, and only from this computer', async () => {
  const { child } = await startServer({ set: asAsked })
  const from = async (packaged: boolean, readyServer: Child | undefined, url: string) => {
    const { shell: own, openPage, inside } = createMemoryShell()
    const { request } = coordinator
    installApprovalModeChannel({ hub: own.hub, packaged, readyServer: () => readyServer, request })
    return inside(await openPage(url)).call('approvals:set-trusted-mode', 'b', 'ask', undefined)
  }
  const here = 'http://127.0.0.1:8799/'
  setLocalOrigin('http://127.0.0.1:8799')
  assert.deepEqual(await from(true, child, here), bot('ask').bot)
  for (const [packaged, server] of [
    [false, child],
    [true, undefined],
  ] as const) {
    await assert.rejects(from(packaged, server, here), /modes require the embedded desktop server/)
  }
  await assert.rejects(from(true, child, 'https://cloud.example/'), /only available while using the local server/)
})
