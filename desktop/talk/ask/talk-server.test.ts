import assert from 'node:assert/strict'
import { test } from 'node:test'
import { settle } from '../../../test/support/made-up-clock.ts'
import type { EventFrame } from './event-frames.ts'
import { createReplyTracker } from './reply-tracker.ts'
import { createTalkServer, findZelk, type TalkChat } from './talk-server.ts'

const runtime = (type: string, about: object = {}) => ({ kind: 'runtime', event: { type, threadId: 't1', ...about } })
const message = (about: object, threadId = 't1') => ({ kind: 'message', threadId, message: about })
const echo = message({ role: 'user', sendId: 's1', text: 'hi' })
const delta = (text: string, about: object = {}) =>
  runtime('content.delta', { streamKind: 'assistant_text', itemId: 'i1', delta: text, ...about })
const said = (text: string, about: object = {}) => message({ role: 'bot', kind: 'text', text, ...about })
const ended = (ok = true, about: object = {}) => runtime('turn.completed', { ok, ...about })

/** A server that has one bot, answers by \`answers\`, and tells its events as a test has it. */
function start(answers: Record<string, () => Response | Promise<Response>> = {}, isStarting = () => false) {
  const asked: string[] = []
  const saved = new Map<string, TalkChat>()
  let events: ReadableStreamDefaultController<Uint8Array>
  let isHeard = false
  const usual: typeof answers = {
    'GET /api/bots?messages=0': () => Response.json({ bots: [{ id: 'b/1', defaultBot: true, tasks: [] }] }),
    'POST /api/bots/b%2F1/tasks': () => Response.json({ task: { threadId: 't1' } }),
    'POST /api/bots/b%2F1/messages': () => Response.json({}),
    'GET /api/events?screens=off': () => {
      isHeard = true
      const stream = new ReadableStream<Uint8Array>({
        start(controller) {
          events = controller
        },
        cancel() {
          isHeard = false
        },
      })
      return new Response(stream)
    },
  }
  const server = createTalkServer({
    async request(route, { method = 'GET', json }) {
      const line = `${method} ${route}`
      asked.push(json ? `${line} ${JSON.stringify(json)}` : line)
      const answer = { ...usual, ...answers }[line]
      if (!answer) throw new TypeError('fetch failed')
      return answer()
    },
    preferences: {
      quickAsksChat: (key) => saved.get(key) ?? null,
      setQuickAsksChat: (key, chat) => void saved.set(String(key), chat as TalkChat),
    },
    serverKey: () => '/data',
    starting: isStarting,
  })
  return {
    server,
    asked,
    saved,
    isHeard: () => isHeard,
    async tell(...frames: readonly (object | string)[]) {
      for (const frame of frames) {
        const text = typeof frame === 'string' ? frame : `data: ${JSON.stringify(frame)}\n\n`
        events.enqueue(new TextEncoder().encode(text))
      }
      await settle()
    },
    hangUp: () => events.close(),
    breakOff: () => events.error(new TypeError('terminated')),
    ask(signal = new AbortController().signal) {
      const updates: unknown[] = []
      const chat = { botId: 'b/1', threadId: 't1' }
      const over = server.ask({ chat, text: 'hi', sendId: 's1', signal, onUpdate: (update) => updates.push(update) })
      over.catch(() => {})
      return { updates, over }
    },
  }
}
const moved = () => Response.json({ code: 'moved' }, { status: 409 })

test('quick asks have one chat, which is made anew only where it is gone', async () => {
  const { server, asked, saved } = start()
  const [first, second] = [server.prepare(), server.prepare()]
  assert.deepEqual([await first, await second], Array(2).fill({ botId: 'b/1', threadId: 't1' }))
  const listing = 'GET /api/bots?messages=0'
  const made = 'POST /api/bots/b%2F1/tasks {"title":"Quick asks","select":false}'
  assert.deepEqual(asked.splice(0), [listing, made])
  await server.prepare()
  assert.deepEqual(asked, [listing, made], 'no bot has that chat')

  const again = start({
    [listing]: () => Response.json({ bots: [{ id: 'b/1', defaultBot: true, tasks: [{ threadId: 't1' }] }] }),
  })
  again.saved.set('/data', saved.get('/data') as TalkChat)
  await again.server.prepare()
  assert.deepEqual(again.asked, [listing])
  again.saved.set('/data', { botId: 'another', threadId: 't1' })
  await again.server.prepare()
  assert.equal(again.asked.length, 3)
})

test('the person’s own bot comes before those of others, and whoever is in charge after it', () => {
  const bot = (id: string, about: object) => ({ id, tasks: [], ...about })
  const chief = bot('chief', { chiefOfStaff: true })
  const others = [bot('of Ann', { defaultBot: { person: 'ann' } }), bot('hidden', { chiefOfStaff: true, hidden: true })]
  assert.equal(findZelk([...others, chief, bot('own', { defaultBot: { person: ' ' } })])?.id, 'own')
  assert.equal(findZelk([...others, chief])?.id, 'chief')
  assert.equal(findZelk(others), undefined)
})

test('why there is no chat is told apart', async () => {
  const [bots, tasks] = ['GET /api/bots?messages=0', 'POST /api/bots/b%2F1/tasks']
  const broken = () => new Response('', { status: 500 })
  const cases: readonly (readonly [Record<string, () => Response>, string])[] = [
    [{ [bots]: () => new Response('Proxy', { status: 503 }) }, 'server-down'],
    [{ [bots]: () => Response.json({ bots: 'none' }) }, 'server-down'],
    [{ [bots]: () => Response.json({ bots: [] }) }, 'no-zelk'],
    [{ [tasks]: broken }, 'refused'],
    [{ [tasks]: () => Response.json({ task: {} }) }, 'refused'],
    [{ [tasks]: () => Response.json({ code: 'busy' }, { status: 409 }) }, 'refused'],
    [{ [tasks]: moved }, 'moved'],
  ]
  for (const [answers, code] of cases) {
    const { server, saved } = start(answers)
    await assert.rejects(server.prepare(), { name: 'TalkServerError', code })
    assert.equal(saved.size, 0)
  }
  let isStarting = true
  const { server } = start({ [bots]: () => assert.fail() }, () => isStarting)
  await assert.rejects(server.prepare(), { code: 'starting' })
  isStarting = false
  await assert.rejects(server.prepare(), { code: 'server-down' })
})

test('the words go out once, when the server tells all it does, and the stream is read as long as the answer comes', async () => {
  const { asked, tell, ask, isHeard } = start()
  const { updates, over } = ask()
  await tell(ended())
  assert.deepEqual(asked.splice(0), ['GET /api/events?screens=off'])
  await tell(': heartbeat\n\n', 'id: 1\r\ndata: {"kind":"he', 'llo"}\r\n\r\ndata: not JSON\n\n', { kind: 'hello' })
  assert.deepEqual(asked, ['POST /api/bots/b%2F1/messages {"text":"hi","threadId":"t1","sendId":"s1"}'])
  await tell(echo, said('Hello'), { kind: 'news' }, ended())
  assert.equal(await over, 'done')
  assert.deepEqual(updates, [
    { kind: 'thinking' },
    { kind: 'reply', text: 'Hello' },
    { kind: 'done', ok: true, text: 'Hello' },
  ])
  await settle()
  assert.equal(isHeard(), false)
})

test('how an ask ends', async () => {
  const card = (about: object) => message({ role: 'bot', kind: 'options', card: about })
  const post = 'POST /api/bots/b%2F1/messages'
  const outcomes: readonly (readonly [readonly object[], string])[] = [
    [[ended(false)], 'failed'],
    [[said('I hit a limit'), ended(false)], 'done'],
    [[card({ answered: 1 }), card({ dismissed: true }), card({ expired: true }), card({})], 'needs-you'],
    [[runtime('request.opened')], 'needs-you'],
  ]
  for (const [frames, outcome] of outcomes) {
    const { tell, ask } = start()
    const { over } = ask()
    await tell({ kind: 'hello' }, echo, ...frames)
    assert.equal(await over, outcome)
  }
  const refusals: readonly (readonly [() => Response, string])[] = [
    [moved, 'moved'],
    [() => new Response('', { status: 409 }), 'refused'],
  ]
  for (const [answer, code] of refusals) {
    const { tell, ask, isHeard } = start({ [post]: answer })
    const { over } = ask()
    await tell({ kind: 'hello' })
    await assert.rejects(over, { code })
    await settle()
    assert.equal(isHeard(), false)
  }
  for (const [frames, code] of [
    [[], 'server-down'],
    [[{ kind: 'hello' }, echo], 'lost'],
  ] as const) {
    for (const how of ['hangUp', 'breakOff'] as const) {
      const { tell, ask, [how]: end } = start()
      const { over } = ask()
      await tell(...frames)
      end()
      await assert.rejects(over, { code })
    }
  }
  // The server is gone before it has taken the words.
  const dying = Promise.withResolvers<Response>()
  const gone = start({ [post]: () => dying.promise })
  const unheard = gone.ask()
  await gone.tell({ kind: 'hello' })
  gone.hangUp()
  await settle()
  dying.reject(new TypeError('fetch failed'))
  await assert.rejects(unheard.over, { code: 'server-down' })

  const { tell, ask, isHeard } = start()
  const calledOff = new AbortController()
  const { over, updates } = ask(calledOff.signal)
  await tell({ kind: 'hello' })
  calledOff.abort(new Error('enough'))
  await assert.rejects(over, /enough/)
  await settle()
  assert.deepEqual([isHeard(), updates], [false, []])
  await assert.rejects(ask(calledOff.signal).over, /enough/)
})

test('only what answers this ask is shown', () => {
  const track = (...frames: readonly object[]) => {
    const tell = createReplyTracker({ threadId: 't1', sendId: 's1' })
    return frames.flatMap((frame) => {
      const update = tell(frame as EventFrame)
      return update ? ['text' in update ? `${update.kind} ${update.text}` : update.kind] : []
    })
  }
  const steered = message({ role: 'user', sendId: 's1', steered: true })
  const [earlier, next, third] = ['1', '2', '3'].map((turnId) => ({ turnId })) as [object, object, object]
  const before = [delta('Old', earlier), ended(true, { turnId: '0' }), message({ role: 'user', sendId: 's0' })]

  const whole = [delta('Let me '), delta('check'), delta('You have', { itemId: 'i2' }), said('You have two.')]
  assert.deepEqual(track(...before, message({ role: 'user', sendId: 's1' }, 't2'), echo, ...whole, ended()), [
    ...['thinking', 'reply Let me ', 'reply Let me check', 'reply You have', 'reply You have two.'],
    'done You have two.',
  ])
  const both = [
    delta('er', earlier),
    said('Older', earlier),
    ended(true, earlier),
    delta('New', next),
    ended(true, next),
  ]
  assert.deepEqual(track(...before, echo, ...both), ['thinking', 'reply New', 'done New'])
  assert.deepEqual(track(...before, steered, delta('Then', earlier), delta('x', third), ended(true, earlier)), [
    ...['thinking', 'reply Then', 'done Then'],
  ])
})
