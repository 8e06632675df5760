import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { SpeechListener } from '../speech/speech-target.ts'
import type { TalkUpdate } from './reply-tracker.ts'
import { type TalkChat, type TalkOutcome, TalkServerError, type TalkTrouble } from './talk-server.ts'
import { createTalkSession } from './talk-session.ts'
import type { TalkView } from './talk-view.ts'

const SECOND = 1_000
const CHAT = { botId: 'b', threadId: 't' }
const lost = (code: TalkTrouble) => new TalkServerError(code)

/** An ask whose recogniser, server and box do what a test says. The box is told as "state: text". */
function start() {
  const clock = createMadeUpClock()
  const box: string[] = []
  const done: string[] = []
  const now = { inUse: false, isOver: false, boxFails: false, speechFails: false }
  const chats: PromiseWithResolvers<TalkChat>[] = []
  const asks: (PromiseWithResolvers<TalkOutcome> & {
    readonly text: string
    readonly signal: AbortSignal
    readonly onUpdate: (update: TalkUpdate) => void
  })[] = []
  const listeners: SpeechListener[] = []
  const draws = (what: string) => {
    box.push(what)
    if (now.boxFails) throw new Error('no box')
  }
  const session = createTalkSession({
    speech: {
      start(listener, options) {
        done.push(`listen ${JSON.stringify(options)}`)
        if (now.speechFails) throw new Error('no room')
        listeners.push(listener as SpeechListener)
      },
      stop: (listener) => done.push(`stop ${listeners.indexOf(listener as SpeechListener)}`),
      finish: (listener) => done.push(`finish ${listeners.indexOf(listener as SpeechListener)}`),
    },
    server: {
      prepare() {
        const chat = Promise.withResolvers<TalkChat>()
        chats.push(chat)
        return chat.promise
      },
      ask({ text, signal, onUpdate }) {
        const ask = { ...Promise.withResolvers<TalkOutcome>(), text, signal, onUpdate }
        asks.push(ask)
        return ask.promise
      },
    },
    panel: {
      render: (view: TalkView) => draws(`${view.state}: ${view.state === 'error' ? view.notice : view.text}`),
      close: () => draws('closed'),
      async hovered() {
        if (now.boxFails) throw new Error('no box')
        return now.isOver
      },
    },
    voiceInUse: () => now.inUse,
    held: () => ['control', 'option'],
    openChat: (chat) => done.push(`open ${chat?.threadId ?? 'the app'}`),
    clock,
  })
  const hear = (text: string, at = listeners.length - 1) => listeners[at]?.transcript({ partial: true, text })
  const letGo = (reason = 'completed', at = listeners.length - 1) => listeners[at]?.end({ code: 0, reason })
  return {
    ...{ session, clock, now, chats, asks, listeners, hear, letGo },
    box: () => box.splice(0),
    done: () => done.splice(0),
    /** Up to where the server has the words. */
    async ask(words = 'hi') {
      session.press()
      chats.at(-1)?.resolve(CHAT)
      hear(words)
      letGo()
      await clock.pass(0)
      box.splice(0)
      done.splice(0)
      return asks.at(-1) as (typeof asks)[0]
    },
  }
}

test('from the press to the reply, which stays as long as somebody reads it', async () => {
  const { session, clock, now, chats, asks, hear, letGo, box, done } = start()
  session.press()
  session.press()
  assert.deepEqual(done(), ['listen {"finishOnRelease":["control","option"]}'])
  hear('what is')
  hear('what is next ')
  letGo()
  session.press()
  assert.equal(asks.length, 0)
  chats[0]?.resolve(CHAT)
  await clock.pass(0)
  assert.deepEqual([asks.length, asks[0]?.text, session.busy()], [1, 'what is next ', true])
  asks[0]?.onUpdate({ kind: 'thinking' })
  session.press()
  asks[0]?.onUpdate({ kind: 'reply', text: 'Lun' })
  assert.equal(session.busy(), false)
  asks[0]?.onUpdate({ kind: 'done', ok: true, text: 'Lunch' })
  asks[0]?.resolve('done')
  await clock.pass(12 * SECOND - 1)
  assert.deepEqual(box(), [
    ...['listening: ', 'listening: what is', 'listening: what is next ', 'sending: what is next '],
    ...['thinking: what is next ', 'reply: Lun', 'reply: Lunch'],
  ])
  now.isOver = true
  await clock.pass(1_000)
  assert.deepEqual(box(), [])
  now.isOver = false
  await clock.pass(500)
  assert.deepEqual([box(), done(), chats.length], [['closed'], [], 1])
})

test('words count, whatever ended the listening, unless the person has to do something about it', async () => {
  const cases: readonly (readonly [string, string, string])[] = [
    ['remind me', 'recognition-error', 'sending: remind me'],
    ['  ', 'completed', 'closed'],
    ['', 'helper-exited', 'closed'],
    ['hi', 'speech-not-authorized', 'error: native.talk.permissions'],
    ['hi', 'dictation-disabled', 'error: native.talk.dictationOff'],
    ['', 'helper-start-failed', 'error: native.talk.unavailable'],
    ['hi', 'toString', 'sending: hi'],
  ]
  for (const [words, reason, shown] of cases) {
    const { session, clock, chats, asks, listeners, hear, letGo, box } = start()
    session.press()
    chats[0]?.resolve(CHAT)
    await clock.pass(0)
    hear(words)
    listeners[0]?.transcript({ error: reason })
    letGo(reason)
    assert.equal(box().at(-1), shown)
    assert.equal(asks.length, shown.startsWith('sending') ? 1 : 0)
    await clock.pass(4 * SECOND)
    if (shown.startsWith('error')) assert.deepEqual(box(), ['closed'])
  }
})

test('what keeps the bot from answering is told, and for how long', async () => {
  const troubles: readonly (readonly [Error, string, number])[] = [
    [lost('server-down'), 'error: native.talk.openZelk', 4],
    [lost('starting'), 'error: native.talk.starting', 4],
    [lost('no-zelk'), 'error: native.talk.setUpFirst', 4],
    [lost('moved'), 'error: native.talk.movedToCloud', 4],
    [lost('refused'), 'error: native.talk.failed', 12],
    [new TypeError('a fault'), 'error: native.talk.failed', 12],
    [lost('lost'), 'still-working: ', 12],
  ]
  for (const [trouble, shown, seconds] of troubles) {
    const { clock, box, ask } = start()
    const asked = await ask()
    asked.reject(trouble)
    await clock.pass(seconds * SECOND - 1)
    assert.deepEqual(box(), [shown])
    await clock.pass(1)
    assert.deepEqual(box(), ['closed'])
  }
  // While the person still speaks, it ends the listening.
  const early = start()
  early.session.press()
  early.chats[0]?.reject(lost('moved'))
  await early.clock.pass(0)
  early.hear('late')
  early.letGo()
  assert.deepEqual(early.done().slice(1), ['stop 0'])
  assert.deepEqual(early.box(), ['listening: ', 'error: native.talk.movedToCloud'])
  // After that, nobody listens any more.
  const late = start()
  late.session.press()
  late.hear('hi')
  late.letGo()
  late.chats[0]?.reject(lost('server-down'))
  await late.clock.pass(0)
  assert.deepEqual([late.done().length, late.box().at(-1)], [1, 'error: native.talk.openZelk'])
})

test('an answer that takes too long, fails or waits for the person is left to the chat', async () => {
  const slow = start()
  slow.session.press()
  slow.hear('hi')
  slow.letGo()
  await slow.clock.pass(100 * SECOND)
  slow.chats[0]?.resolve(CHAT)
  await slow.clock.pass(20 * SECOND - 1)
  const [asked] = slow.asks
  assert.deepEqual([slow.box().at(-1), asked?.signal.aborted], ['sending: hi', false])
  await slow.clock.pass(1)
  asked?.onUpdate({ kind: 'reply', text: 'late' })
  assert.deepEqual([slow.box(), asked?.signal.aborted], [['still-working: '], true])

  const { clock, box, ask } = start()
  const waiting = await ask()
  waiting.onUpdate({ kind: 'reply', text: 'Checking' })
  waiting.onUpdate({ kind: 'needs-you' })
  waiting.resolve('needs-you')
  await clock.pass(12 * SECOND)
  assert.deepEqual(box(), ['reply: Checking', 'needs-you: Checking', 'closed'])
  const failing = await ask()
  failing.resolve('failed')
  await clock.pass(0)
  assert.deepEqual(box(), ['error: native.talk.failed'])
})

test('a click opens the chat as far as it is known, and a closed box leaves nothing behind', async () => {
  const { session, clock, chats, listeners, hear, letGo, box, done, ask } = start()
  session.open()
  session.press()
  session.open()
  assert.deepEqual(done().slice(1), ['stop 0', 'open the app'])
  session.press()
  hear('hi')
  letGo()
  session.open()
  assert.deepEqual(done().slice(1), ['open the app'])
  const asked = await ask()
  session.open()
  assert.deepEqual([done(), asked.signal.aborted], [['open t'], true])

  session.press()
  session.leave()
  box()
  session.press()
  hear('of the one before', listeners.length - 2)
  letGo('mic-failed', listeners.length - 2)
  chats.at(-2)?.reject(lost('moved'))
  await clock.pass(0)
  assert.deepEqual(box(), ['listening: '])
  listeners.at(-1)?.replaced()
  hear('late')
  letGo()
  await clock.pass(200 * SECOND)
  assert.deepEqual([box(), session.busy()], [['closed'], false])
})

test('a press while a reply shows begins anew', async () => {
  const { session, clock, hear, letGo, box, ask, chats } = start()
  const asked = await ask()
  asked.onUpdate({ kind: 'reply', text: 'Well' })
  session.press()
  asked.onUpdate({ kind: 'reply', text: 'Well, then' })
  asked.resolve('done')
  hear('stop')
  assert.deepEqual([box(), asked.signal.aborted], [['reply: Well', 'closed', 'listening: ', 'listening: stop'], true])
  chats.at(-1)?.resolve(CHAT)
  letGo()
  await clock.pass(12 * SECOND)
  assert.deepEqual(box(), ['sending: stop'])
})

test('nobody listens for ever, nor while a page does', async () => {
  const { session, clock, now, hear, letGo, box, done } = start()
  session.press()
  hear('a long story')
  await clock.pass(60 * SECOND - 1)
  assert.equal(done().length, 1)
  await clock.pass(1)
  assert.deepEqual(done(), ['finish 0'])
  letGo()
  await clock.pass(60 * SECOND)
  assert.deepEqual([done(), box().at(-1)], [[], 'sending: a long story'])
  session.leave()

  box()
  now.inUse = true
  session.press()
  assert.equal(session.busy(), false)
  await clock.pass(4 * SECOND)
  assert.deepEqual([box(), done()], [['error: native.talk.voiceBusy', 'closed'], []])
})

test('a broken box or recogniser keeps nobody from the next ask', async () => {
  const { session, clock, now, asks, box, done, ask } = start()
  now.boxFails = true
  const asked = await ask()
  asked.onUpdate({ kind: 'reply', text: 'Hi' })
  asked.resolve('done')
  await clock.pass(12 * SECOND)
  assert.deepEqual(box(), ['reply: Hi', 'reply: Hi', 'closed'])
  now.boxFails = false
  now.speechFails = true
  session.press()
  await clock.pass(4 * SECOND)
  assert.deepEqual(box(), ['listening: ', 'error: native.talk.unavailable', 'closed'])
  assert.deepEqual(done().slice(1), ['stop -1'])
  now.speechFails = false
  await ask()
  assert.equal(asks.length, 2)
})
