import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createMadeUpLending } from '../../../test/support/made-up-lending.ts'
import { ownerAt } from '../../../test/support/pass-between.ts'
import type { AskPerson } from './open-asks.ts'

const SECOND = 1_000
const MINUTE = 60 * SECOND

/** Bots of My Cloud ask, and the person answers in the app's own boxes or on the card in the chat. */
async function open(t: TestContext) {
  const lending = await createMadeUpLending(t)
  const { clock, facts, servers, world, reports, tell } = lending
  facts.status = 'connected'
  const boxes: { about: string; signal: AbortSignal; answer(said: Awaited<ReturnType<AskPerson>>): void }[] = []
  const start = () =>
    lending.open({
      askPerson: (place, { bot, need, why }, signal) =>
        new Promise((answer) => boxes.push({ about: `${bot}, ${place.name}, ${need}, ${why}`, signal, answer })),
      allowTerminal: async () => {
        await sharing.lendTerminal(true)
        return true
      },
    })
  let sharing = await start()
  await clock.pass(SECOND)
  const owner = await ownerAt(world, servers.cloud)
  /** The bot's chat, with the card that stands in it. */
  async function chat() {
    const { bots } = Object((await owner.call('GET', '/api/bots?messages=0')).body)
    return Object((await owner.call('GET', `/api/threads/${bots[0].threadId}/messages`)).body)
  }
  return {
    ...lending,
    boxes,
    chat,
    sharing: () => sharing,
    async restart() {
      sharing.close()
      sharing = await start()
      await clock.pass(SECOND)
    },
    async tapCard() {
      const { id } = (await chat()).computerAsk
      await owner.call('POST', `/api/computer-asks/${id}/turn-on`, {})
    },
    asks: async (text: string) => {
      await tell('cloud', text)
      await clock.pass(SECOND)
    },
    lastReport: () => Object(reports.findLast(({ name }) => name === 'cloud')?.body),
    answers: () => reports.flatMap(({ body }) => Object(body).answers),
  }
}

test('a bot that can’t use this computer asks once, and goes on as soon as the person turns it on', async (t) => {
  const { sharing, clock, boxes, asks, chat, lastReport, answers, reports } = await open(t)
  sharing().pause()
  await clock.pass(SECOND)
  assert.deepEqual([lastReport().paused, lastReport().screen], [true, { ready: false, reason: 'unsupported' }])
  await asks('read notes/plan.md')
  await asks('read notes/plan.md')
  assert.deepEqual(
    boxes.map(({ about }) => about),
    ['Zelk, My Cloud, folders, notes/plan.md'],
  )
  boxes[0]?.answer('turn-on')
  await clock.pass(5 * SECOND)
  const { messages, computerAsk } = await chat()
  assert.deepEqual([messages.at(-1).text, computerAsk, sharing().paused()], ['Water the plants', undefined, false])
  assert.deepEqual([answers().map(({ outcome }) => outcome), boxes.length], [['turning-on'], 1])
  assert.deepEqual([...new Set(reports.map(({ name }) => name))].sort(), ['cloud', 'studio'])

  // Not now counts for half an hour, and for that need alone.
  await sharing().lendTerminal(false)
  for (const wait of [0, 20 * MINUTE, 11 * MINUTE]) {
    await clock.pass(wait)
    await asks('run echo yes')
    boxes.at(-1)?.answer('not-now')
    await clock.pass(SECOND)
  }
  assert.deepEqual([boxes.length, answers().at(-1).outcome], [3, 'declined'])
})

test('a tap on the card does the same and closes the box; one from before the app started ends no pause', async (t) => {
  const { sharing, clock, boxes, asks, chat, restart, tapCard, answers } = await open(t)
  await sharing().lendTerminal(false)
  await clock.pass(SECOND)
  await asks('run echo yes')
  await tapCard()
  await clock.pass(5 * SECOND)
  assert.deepEqual([boxes.length, boxes[0]?.signal.aborted], [1, true])
  assert.equal((await chat()).messages.at(-1).text, 'yes\n')

  sharing().pause()
  await clock.pass(SECOND)
  await asks('read notes/plan.md')
  sharing().close()
  await tapCard()
  await restart()
  await clock.pass(SECOND)
  const { outcome, reason } = answers().at(-1)
  assert.deepEqual([outcome, reason, sharing().paused()], ['failed', 'paused', true])
  assert.equal((await chat()).computerAsk.state, 'failed')
  await tapCard()
  await clock.pass(5 * SECOND)
  assert.deepEqual([sharing().paused(), (await chat()).messages.at(-1).text], [false, 'Water the plants'])
})

test('a Cloud that answers at once, not at all or as one that knows no asks is left in peace', async (t) => {
  const { clock, servers, reports } = await open(t)
  const at = 'POST /api/shared-computers/asks'
  const asked = async (answer: object, within: number) => {
    servers.cloud.wish({ wishes: [{ at, answer: { status: 200, ...answer } }] })
    await clock.pass(61 * SECOND)
    const before = reports.length
    await clock.pass(within)
    return reports.slice(before).filter(({ name }) => name === 'cloud').length
  }
  assert.ok((await asked({ body: { version: 'new', asks: {} } }, MINUTE)) <= 61)
  assert.ok((await asked({ status: 500, body: {} }, 10 * MINUTE)) <= 12)
  assert.equal(await asked({ status: 404, body: {} }, 20 * MINUTE), 0)
})
