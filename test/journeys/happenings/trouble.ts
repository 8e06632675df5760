import assert from 'node:assert/strict'
import { type Life, MINUTE } from '../life.ts'
import { pass } from '../made-up-time.ts'
import { type Happening, isOn } from './happening.ts'

const hasMachine = ({ cloudIs }: Life) => cloudIs() !== 'deleted'

/** Places that sleep, start again, lie and vanish. */
export const TROUBLE: readonly Happening[] = [
  { name: 'My Cloud falls asleep', weight: 3, can: hasMachine, run: ({ cloud }) => cloud.power().sleep() },
  {
    name: 'My Cloud starts again',
    weight: 2,
    can: hasMachine,
    async run({ cloud }) {
      await cloud.stop()
      await cloud.start()
    },
  },
  {
    name: 'My Cloud takes things and its answers are lost',
    weight: 3,
    async run(life, { upTo, between, lasting }) {
      life.trouble('cloud', { at: 'P', nth: upTo(60) + 1, times: between(1, 3), fate: 'lost' })
      await pass(lasting(1, 60) * MINUTE)
      life.trouble('cloud')
    },
  },
  {
    name: 'My Cloud never answers for a while',
    weight: 2,
    async run(life, { lasting }) {
      life.trouble('cloud', { fate: 'never' })
      await pass(lasting(1, 30) * MINUTE)
      life.trouble('cloud')
    },
  },
  {
    name: 'My Cloud’s page takes long, and breaks off',
    weight: 1,
    can: isOn,
    async run(life, { between }) {
      const { laptop } = life
      // All else is answered as ever.
      life.trouble('cloud', { at: 'GET /api' }, { at: 'GET /', after: between(31, 39) * 1_000, fate: 'lost' })
      await laptop.kill()
      await laptop.start()
      await pass(5 * MINUTE)
      life.trouble('cloud')
      const told = laptop.isOn() ? laptop.desktop().seen.boxes.map(({ message }) => message) : []
      assert.ok(!told.includes('My Cloud can’t be reached'), 'a box says what the screen says already')
    },
  },
  {
    name: 'somebody in between answers for My Cloud',
    weight: 2,
    async run(life, { one, lasting }) {
      life.trouble('cloud', { answer: { proxy: one([200, 404, 502]) } })
      await pass(lasting(1, 60) * MINUTE)
      life.trouble('cloud')
    },
  },
  {
    // Until it has been away for a while, or everything is well again.
    name: 'the service goes away',
    weight: 1,
    run: (life) => life.trouble('hosted', { answer: { proxy: 503 } }),
  },
  {
    name: 'the service is away',
    weight: 2,
    async run(life, { lasting }) {
      life.trouble('hosted', { answer: { proxy: 503 } })
      await pass(lasting(1, 120) * MINUTE)
      life.trouble('hosted')
    },
  },
]
