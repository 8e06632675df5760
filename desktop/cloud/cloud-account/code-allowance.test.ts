import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { type CodeFor, createCodeAllowance, waitOfLimit } from './code-allowance.ts'

const MINUTE = 60_000

async function opened() {
  const clock = createMadeUpClock()
  await clock.pass(1)
  let text = '{}'
  const file = {
    read: () => JSON.parse(text),
    write(value: unknown) {
      text = JSON.stringify(value)
    },
  }
  /** The app as it starts. */
  const start = () => createCodeAllowance({ file, clock, t: englishText.t })
  let asked = 0
  async function ask() {
    asked += 1
  }
  const spend = (codes: ReturnType<typeof start>, who: CodeFor, account = 'ana') =>
    codes.spend(account, who, ask).then(
      () => 'code',
      (error) => `${waitOfLimit(new Error('No session.', { cause: error }))}`,
    )
  return { clock, start, spend, asked: () => asked }
}

test('work leaves the person three codes, also over several starts of the app, and goes on once others are too old', async () => {
  const { clock, start, spend, asked } = await opened()
  for (let code = 0; code < 7; code += 1) {
    assert.equal(await spend(start(), 'work'), 'code')
    await clock.pass(MINUTE)
  }
  const codes = start()
  assert.equal(await spend(codes, 'work'), `${3 * MINUTE}`)
  for (let click = 0; click < 3; click += 1) assert.equal(await spend(codes, 'click'), 'code')
  assert.equal(await spend(codes, 'click'), `${3 * MINUTE}`)
  assert.equal(await spend(codes, 'work', 'ben'), 'code', 'another account has codes of its own')
  assert.equal(asked(), 11, 'the service is asked for none that it wouldn’t give')
  await clock.pass(3 * MINUTE)
  assert.equal(await spend(codes, 'click'), 'code')
  assert.equal(await spend(codes, 'work'), `${4 * MINUTE}`, 'those three count as well')
})

test('after the service’s own refusal nobody asks before it says, and a code that never came doesn’t count', async () => {
  const { clock, start, spend } = await opened()
  const codes = start()
  const failing = (error: object) =>
    codes.spend('ana', 'click', () => Promise.reject(Object.assign(new Error('No.'), error)))
  for (let tries = 0; tries < 20; tries += 1) await assert.rejects(failing({}), { message: 'No.' })
  await assert.rejects(failing({ status: 429, retryAfter: 240 }), { status: 429, retryAfter: 240 })
  await clock.pass(MINUTE)
  assert.equal(await spend(start(), 'click'), `${3 * MINUTE}`)
  await clock.pass(3 * MINUTE)
  assert.equal(await spend(codes, 'work'), 'code')
})
