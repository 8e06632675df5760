import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { createDialogGate, DIALOG_HOLDS, underDialogKind } from './browser-pane-under-dialog.ts'

let clock: ReturnType<typeof createMadeUpClock>
let gate: ReturnType<typeof createDialogGate>
let applied: (readonly [string, object])[]
const fails = { message: DIALOG_HOLDS }
const never = () => new Promise<never>(() => {})
const unsent = () => assert.fail('not to be sent')

beforeEach(() => {
  clock = createMadeUpClock()
  applied = []
  gate = createDialogGate({ apply: async (...command) => void applied.push(command), clock })
})

test('the engine itself answers for some of a page, and the page for most', () => {
  const kinds = {
    browser: ['Page.handleJavaScriptDialog', 'Page.navigate', 'Fetch.continueRequest', 'Target.attachToTarget'],
    screencast: ['Page.startScreencast', 'Page.screencastFrameAck'],
    input: ['Input.dispatchMouseEvent'],
    page: ['Runtime.callFunctionOn', 'DOM.getContentQuads', 'Accessibility.getFullAXTree', 'Page.captureScreenshot'],
    other: ['Page.createIsolatedWorld', 'Network.enable', 'DOM.enable'],
  }
  for (const [kind, methods] of Object.entries(kinds))
    for (const method of methods) assert.equal(underDialogKind(method), kind, method)
})

test('what is under way as a dialog opens is settled, and what comes under it is never sent', async () => {
  const click = gate.run('Input.dispatchMouseEvent', {}, never)
  const read = assert.rejects(gate.run('Runtime.evaluate', {}, never), fails)
  const other = assert.rejects(gate.run('Network.enable', {}, never), fails)
  gate.opened()
  assert.deepEqual(await click, {})
  await read
  await clock.pass(1_000)
  await other
  for (const method of ['Page.captureScreenshot', 'Input.dispatchKeyEvent'])
    await assert.rejects(gate.run(method, {}, unsent), fails)
  assert.deepEqual(await gate.run('Page.getNavigationHistory', {}, async () => ({ entries: [] })), { entries: [] })

  // The pictures that it wants go on afterwards, as it wanted them last.
  await gate.run('Page.stopScreencast', {}, unsent)
  await gate.run('Page.startScreencast', { format: 'png' }, unsent)
  await gate.run('Page.screencastFrameAck', {}, unsent)
  gate.closed()
  assert.deepEqual(applied, [['Page.startScreencast', { format: 'png' }]])
  assert.deepEqual(await gate.run('Runtime.evaluate', {}, async () => ({ now: 'read' })), { now: 'read' })
})

test('a page that leaves has all its questions dismissed, but is asked whether it may', async () => {
  gate.opened()
  const left = Promise.withResolvers<object>()
  const leaving = gate.leave(() => left.promise)
  gate.closed()
  await settle()
  for (const type of ['confirm', 'beforeunload']) gate.opened(type)
  left.resolve({})
  await leaving
  gate.opened('alert')
  const dismissed = ['Page.handleJavaScriptDialog', { accept: false }]
  assert.deepEqual(applied, [dismissed, dismissed])
})
