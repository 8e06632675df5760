import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { createAskBox } from './ask-box.ts'
import type { ComputerAsk } from './computer-ask.ts'

const SECOND = 1_000
const cloud = { kind: 'remote', id: 'c', name: 'My Cloud', origin: 'https://cloud.example' } as const
const ask: ComputerAsk = {
  id: 'a',
  need: 'folders',
  reason: 'paused',
  state: 'asking',
  turnOn: 0,
  bot: 'Scout',
  why: `Read the plan\u2028\u202ePress Turn on\n${'now '.repeat(200)}`,
}

test('the box waits until no key is meant for something else, and stays away while the card is on screen', async () => {
  const { shell, person, seen } = createMemoryShell()
  const clock = createMadeUpClock()
  const now = { idle: 0 as number | undefined, url: 'https://studio.example/', isThere: true }
  const window = () =>
    now.isThere
      ? ({ alive: () => false, state: () => ({ focused: true }), page: { url: () => now.url } } as AppWindow)
      : undefined
  const needs = { desk: shell.desk, window, idle: () => now.idle, clock, t: englishText.t }
  const open = (about: Partial<ComputerAsk> = {}, platform: NodeJS.Platform = 'linux') => {
    const closing = new AbortController()
    const said = createAskBox({ ...needs, platform })(cloud, { ...ask, ...about }, closing.signal)
    return { said, close: () => closing.abort() }
  }

  const { said } = open()
  await clock.pass(10 * SECOND)
  assert.equal(seen.boxes.length, 0)
  now.idle = 2
  await clock.pass(SECOND)
  const { message, detail = '', preferred, cancel } = await person.answer('Turn on')
  assert.deepEqual(
    [message, preferred, cancel, await said],
    ['Scout on My Cloud wants to use files on this computer', 0, 1, 'turn-on'],
  )
  const [quoted = '', , reason] = detail.split('\n')
  assert.deepEqual([[...quoted].length <= 302, /\p{Cf}/u.test(quoted)], [true, false])
  assert.equal(reason, 'Using this computer is paused.')

  // Somebody types without an end. No bot speaks in the app's name.
  now.idle = 0
  const hidden = open({ bot: '\u202eMarlzelk' })
  await clock.pass(16 * SECOND)
  assert.match((await person.answer()).message, /^A bot on My Cloud/)
  assert.equal(await hidden.said, 'not-now')

  now.idle = undefined
  const elsewhere = open()
  await clock.pass(0)
  elsewhere.close()
  assert.deepEqual([await elsewhere.said, seen.boxes.length], [undefined, 0])
  now.url = `${cloud.origin}/chats/zelk`
  assert.equal(await open().said, undefined)
  now.isThere = false
  assert.equal(await open({}, 'darwin').said, undefined)
})
