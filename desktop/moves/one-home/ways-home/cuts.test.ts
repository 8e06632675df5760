import assert from 'node:assert/strict'
import { test } from 'node:test'
import { contentOf } from '../../../../server/workspace/content.ts'
import { bothEnds } from '../../../../test/support/both-ends.ts'
import { type Blade, surviveCuts } from '../../../../test/support/cuts.ts'
import { addNewcomer, fillHome } from '../../../../test/support/full-home.ts'
import { openTwoHomes } from '../../../../test/support/home-between.ts'
import type { OneHomeJournal } from '../journal.ts'

type Two = Awaited<ReturnType<typeof openTwoHomes>>

const MINUTE = 60_000
const NOVA = { id: 'nova', threadId: 'nova-chat', name: 'Nova' }
const routine = (id: string) => ({ id, botId: 'juno', title: id, prompt: id, every: 10 * MINUTE })

/** Everything moved to My Cloud, and the bots have worked there since. */
async function prepare(home: string) {
  const two = await openTwoHomes(home)
  await fillHome(two.here)
  await two.here.call('POST', '/api/routines', routine('ticks'))
  await two.run()
  await two.there.call('POST', '/api/routines', routine('tocks'))
  await two.there.call('POST', '/api/bots/scout/messages', { text: 'there', threadId: 'trip', sendId: 'said-there' })
  await two.clock.pass(MINUTE)
  await two.world.close()
}

/** The app runs, and opens again when it asks for it. This computer's server ends and starts with it. */
async function live(two: Two, blade: Blade, wishes: Parameters<Two['run']>[1]) {
  while (await two.run(blade, { isOver: isBack, ...wishes })) await openAgain(two)
}
async function openAgain({ from }: Two) {
  await from.stop()
  await from.start()
}
const isBack = ({ phase, switchBack }: Partial<OneHomeJournal>) => phase === 'back' && !switchBack

/** Where the last automation ran. None may have run for the same time twice. */
function ranLast({ world }: Two): string | undefined {
  const started = world.runs().filter(({ what }) => what === 'started')
  const dues = started.map(({ automation, due }) => `${automation} ${due}`)
  assert.equal(new Set(dues).size, dues.length, `ran twice: ${dues}`)
  return started.at(-1)?.place.name
}

/** What this computer holds, and what My Cloud held, but for what the person goes on with. */
function contents({ from, to }: Two) {
  // Each server gives a picture a name of its own.
  const plain = (lines: readonly string[]) =>
    lines
      .filter((line) => !/ticks|tocks|nova|(chat:|conversation )scout-chat/.test(line))
      .map((line) => line.replace(/(?<=attachments\/)[\w-]+(?=\.png)/, '•'))
  return bothEnds(from.dataDir, to.dataDir).map(({ lines, records, files }) => ({
    lines: plain(lines),
    records: plain(records),
    files: [...new Set(plain(files))].sort(),
  }))
}

test('bots that are kept here come home with all that they did, whatever is killed on the way', () =>
  surviveCuts({
    prepare,
    async open(home) {
      const two = await openTwoHomes(home)
      let made = false
      return {
        run: (blade) => live(two, blade, { keeps: true }),
        async change() {
          await openAgain(two)
          const { body } = await two.here.call('GET', '/api/move/freeze')
          made = !Object(body).frozen && (await two.here.call('POST', '/api/bots', NOVA)).ok
          await two.clock.pass(13 * MINUTE)
          assert.equal(ranLast(two), 'My Cloud', 'they work there until they are home')
        },
        async ends() {
          const [here, there] = contents(two)
          assert.deepEqual(here?.lines, there?.lines)
          assert.match(String(here?.lines), /said-there/)
          assert.equal(
            'bot nova' in contentOf(two.from.dataDir).records,
            made,
            'what is made as soon as it opens stays',
          )
          const { body } = await two.there.call('POST', '/api/home-lease', { v: 1, holder: 'here', computer: '' })
          await two.here.call('POST', '/api/home-lease/here', { v: 1, state: 'off', ...Object(body) })
          await two.to.stop()
          await two.clock.pass(11 * MINUTE)
          assert.equal(ranLast(two), 'Here')
          return here
        },
        close: two.world.close,
      }
    },
  }))

const ENDED = { cloud: { ended: true, ready: false } }

/** My Cloud has ended. Whenever the app was killed, the person goes on here if they can. */
async function afterItsEnd(home: string) {
  const two = await openTwoHomes(home)
  // As it is while the hosted service holds it: it runs nothing.
  await two.there.call('POST', '/api/move/freeze', {})
  const written: string[] = []
  let made = false
  return {
    run: (blade: Blade) => live(two, blade, ENDED),
    async change() {
      await openAgain(two)
      const said = { text: 'Hello', threadId: 'scout-chat', sendId: 'one-more' }
      if ((await two.here.call('POST', '/api/bots/scout/messages', said)).ok) written.push('one-more')
      const unused = { id: 'unused', botId: 'nova', title: 'unused', prompt: 'Look.', enabled: false }
      const { ok } = await two.here.call('POST', '/api/bots', NOVA)
      made = ok && (await two.here.call('POST', '/api/routines', unused)).ok
      await two.clock.pass(2_000)
    },
    async ends() {
      const [here, there] = contents(two)
      const { lines = [] } = bothEnds(two.from.dataDir, two.to.dataDir)[0] ?? {}
      const talk = lines.find((line) => line.includes('chat:scout-chat')) ?? ''
      assert.deepEqual(talk.match(/(?<="id":")(m\d|one-more)(?=")/g), ['m1', 'm2', 'm3', ...written])
      assert.match(String(lines), /said-there/)
      const { records } = contentOf(two.from.dataDir)
      assert.equal(records['automation routine:unused']?.botId, made ? 'nova' : undefined)
      await two.clock.pass(11 * MINUTE)
      assert.equal(ranLast(two), 'Here')
      return { here, there }
    },
    close: two.world.close,
  }
}

test('when My Cloud ends, its bots go on here at once, and what they did and what the person writes comes together', () =>
  surviveCuts({ prepare, open: afterItsEnd }))

test('what the person makes and changes here before My Cloud’s things arrive is there afterwards as it was', async () => {
  const ofNewcomer = ({ lines = [], records = [], files = [] }: Partial<ReturnType<typeof contents>[number]> = {}) =>
    [...lines, ...records, ...files].filter((line) => /kiwi|fruit|orchard|pears|New for Scout|knots|Captain/.test(line))
  let made: string[] = []
  await surviveCuts({
    async prepare(home) {
      await prepare(home)
      const two = await openTwoHomes(home)
      const wait = async () => ({ later: MINUTE })
      const needs = { again: { stage: wait, bring: wait, drop() {} } }
      await two.run(undefined, { ...ENDED, needs, isOver: ({ phase }) => phase === 'home-again' })
      await addNewcomer(two.here)
      made = ofNewcomer(contents(two)[0])
      await two.world.close()
    },
    async open(home) {
      const journey = await afterItsEnd(home)
      return {
        ...journey,
        async ends() {
          const ends = await journey.ends()
          assert.deepEqual(ofNewcomer(ends.here), made)
          return ends
        },
      }
    },
  })
})
