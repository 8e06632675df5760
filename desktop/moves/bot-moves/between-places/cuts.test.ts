import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fillWithRover, type Household, openHousehold, rover } from '../../../../test/support/between-places.ts'
import { type Moving, surviveCuts } from '../../../../test/support/cuts.ts'
import type { PlaceKey } from '../../../places/places-together/listed-bots.ts'

const MINUTE = 60_000
type Way = { readonly to: PlaceKey; readonly from?: PlaceKey }

async function move(house: Household, way: Way, given: Parameters<Household['start']>[0] = {}) {
  const { clock, start } = house
  const app = start(given)
  const known = () => app.views().find(({ to }) => to.key === way.to)
  const isDone = () => known()?.state === 'done'
  if (known()) void app.kick()
  else void app.start(rover, way)
  for (let minutes = 0; minutes < 60 && !isDone(); minutes += 1) await clock.pass(MINUTE)
  assert.deepEqual(app.views()[0]?.state, 'done', JSON.stringify(app.views()))
  app.close()
}

async function at({ call }: Household['here']) {
  const json = async (route: string) => Object((await call('GET', route)).body)
  const { bots } = await json('/api/bots?messages=0')
  const found = bots.find(({ id }: { id: string }) => id === 'rover')
  const { automations } = await json('/api/cloud-send/manifest?bot=rover')
  const { skills } = await json('/api/bots/rover/skills')
  const { messages } = await json('/api/threads/trip/messages')
  return {
    lives: found !== undefined && !found.movedTo,
    line: found?.movedTo?.state,
    on: automations.filter((one: { on: boolean }) => one.on).map(({ key }: { key: string }) => key),
    soul: found?.soul,
    skills: skills?.map(({ name }: { name: string }) => name),
    said: messages?.map(({ text }: { text: string }) => text),
  }
}

/** Rover's way from one place to another. Before it comes here, it went there and worked. */
const moving = (
  of: (house: Household) => readonly [home: Household['here'], away: Household['there'], Way],
): Moving => ({
  async prepare(home) {
    const house = await openHousehold(home)
    const [first, , { from = 'computer' }] = of(house)
    await fillWithRover(house.here)
    await house.clock.pass(5_000)
    if (from !== 'computer') {
      await move(house, { to: from })
      await house.clock.pass(MINUTE)
      await first.call('PATCH', '/api/bots/rover', { soul: 'Fetch more.' })
      await first.call('POST', '/api/bots/rover/messages', { text: 'Again', threadId: 'trip', sendId: 'm2' })
      await house.clock.pass(5_000)
    }
    await house.world.close()
  },
  async open(home) {
    const house = await openHousehold(home)
    const { clock, world } = house
    const [first, last, way] = of(house)
    await clock.pass(10 * MINUTE)
    const live = async () => (await Promise.all([at(first), at(last)])).filter(({ lives }) => lives).length
    return {
      run: (blade) => move(house, way, { blade }),
      async change() {
        await clock.pass(MINUTE)
        assert.ok((await live()) <= 1, 'never live in both')
      },
      async ends() {
        await clock.pass(MINUTE)
        const due = world.runs().flatMap((run) => (run.what === 'started' ? (run.due ?? []) : []))
        assert.equal(new Set(due).size, due.length, 'no due time ran twice')
        const [left, arrived] = [await at(first), await at(last)]
        assert.deepEqual([left.line, left.on, arrived.on], ['moved', [], ['routine:r1', 'webhook:w1']])
        return [left, arrived]
      },
      close: world.close,
    }
  },
})

test('a bot moves to a server whole and lives in exactly one place, wherever the app was cut off', () =>
  surviveCuts(moving(({ here, there, key }) => [here, there, { to: key }])))

test('so does one that comes back, with all that it did there', () =>
  surviveCuts(moving(({ here, there, key }) => [there, here, { to: 'computer', from: key }])))
