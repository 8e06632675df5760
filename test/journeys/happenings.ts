import type { Chance } from './chance.ts'
import { HOUR, type Life, MINUTE } from './life.ts'
import { pass } from './made-up-time.ts'

export interface Happening {
  readonly name: string
  /** How often it happens beside the others. */
  readonly weight: number
  readonly can?: (life: Life) => boolean
  readonly run: (life: Life, chance: Chance) => unknown
}

const isOn = ({ laptop }: Life) => laptop.isOn()
const isOff = ({ laptop }: Life) => !laptop.isOn()
const hasBot = ({ bots }: Life) => bots.length > 0

/** What can happen next in somebody's life with the app: likely things often, nasty things often enough. */
export const HAPPENINGS: readonly Happening[] = [
  { name: 'a while passes', weight: 8, run: (_, { between }) => pass(between(1, 40) * MINUTE) },
  { name: 'hours pass', weight: 3, run: (_, { between }) => pass(between(2, 12) * HOUR) },

  { name: 'opens the app', weight: 12, can: isOff, run: ({ laptop }) => laptop.start() },
  { name: 'quits the app', weight: 2, can: isOn, run: ({ laptop }) => laptop.quit() },
  { name: 'kills the app', weight: 2, can: isOn, run: ({ laptop }) => laptop.kill() },
  {
    name: 'the app dies at its next changes',
    weight: 4,
    can: isOn,
    async run({ laptop }, { upTo, between }) {
      laptop.dieAt(upTo(150))
      await pass(between(1, 30) * MINUTE)
    },
  },
  {
    name: 'closes the lid',
    weight: 3,
    can: isOn,
    run: ({ laptop }, { between }) => laptop.sleep(between(1, 600) * MINUTE),
  },
  {
    name: 'loses the network for a while',
    weight: 3,
    async run({ laptop }, { between }) {
      laptop.setOnline(false)
      await pass(between(1, 90) * MINUTE)
      laptop.setOnline(true)
    },
  },
  { name: 'takes the hands off', weight: 4, can: isOn, run: ({ laptop }) => laptop.idle(3_600) },

  {
    name: 'makes a bot',
    weight: 3,
    can: ({ bots }) => bots.length < 4,
    async run(life) {
      const id = `bot-${++life.count}`
      if (await life.ask('/api/bots', { id, name: id })) life.bots.push(id)
    },
  },
  {
    name: 'writes to a bot',
    weight: 14,
    can: hasBot,
    async run(life, { one }) {
      const id = `said-${++life.count}`
      const bot = one(life.bots)
      const thread = `${bot}-${one(['work', 'home'])}`
      life.laptop.touch()
      if (await life.ask(`/api/bots/${bot}/messages`, { text: id, threadId: thread, sendId: id }))
        life.said.push({ id, bot, thread })
    },
  },
  {
    name: 'sets up a routine',
    weight: 3,
    can: (life) => hasBot(life) && life.routines.length < 3,
    async run(life, { one }) {
      const id = `daily-${++life.count}`
      const about = { id, botId: one(life.bots), title: id, prompt: 'Look.', every: 20 * MINUTE }
      if (await life.ask('/api/routines', about)) life.routines.push(id)
    },
  },

  { name: 'signs in', weight: 6, can: isOn, run: (life) => life.signIn('ana@example.com') },
  {
    name: 'picks the bots that move to My Cloud',
    weight: 4,
    can: (life) => isOn(life) && hasBot(life),
    async run({ laptop, bots }, { one }) {
      await laptop.ask('cloud-send:move-bots', [one(bots)], { folder: false, commands: false }).catch(() => {})
    },
  },
  {
    name: 'has everything move to My Cloud',
    weight: 3,
    can: isOn,
    async run({ laptop }) {
      await laptop.ask('cloud-send:move-everything').catch(() => {})
    },
  },
  {
    name: 'signs out',
    weight: 1,
    can: isOn,
    async run({ laptop }) {
      await laptop.ask('cloud-account:signOut').catch(() => {})
    },
  },
  {
    name: 'turns the switch that keeps the bots here',
    weight: 2,
    can: isOn,
    async run({ laptop }, { one }) {
      await laptop.ask('one-home:keep-set', one([true, false])).catch(() => {})
    },
  },

  { name: 'My Cloud falls asleep', weight: 3, run: ({ cloud }) => cloud.power().sleep() },
  {
    name: 'My Cloud starts again',
    weight: 2,
    async run({ cloud }) {
      await cloud.stop()
      await cloud.start()
    },
  },
  {
    name: 'My Cloud takes things and its answers are lost',
    weight: 3,
    async run(life, { upTo, between }) {
      life.trouble('cloud', { at: 'P', nth: upTo(60) + 1, times: between(1, 3), fate: 'lost' })
      await pass(between(1, 60) * MINUTE)
      life.trouble('cloud')
    },
  },
  {
    name: 'My Cloud never answers for a while',
    weight: 2,
    async run(life, { between }) {
      life.trouble('cloud', { fate: 'never' })
      await pass(between(1, 30) * MINUTE)
      life.trouble('cloud')
    },
  },
  {
    name: 'somebody in between answers for My Cloud',
    weight: 2,
    async run(life, { one, between }) {
      life.trouble('cloud', { answer: { proxy: one([200, 404, 502]) } })
      await pass(between(1, 60) * MINUTE)
      life.trouble('cloud')
    },
  },
  {
    name: 'the service is away',
    weight: 2,
    async run(life, { between }) {
      life.trouble('hosted', { answer: { proxy: 503 } })
      await pass(between(1, 120) * MINUTE)
      life.trouble('hosted')
    },
  },
]
