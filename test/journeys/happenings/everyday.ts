import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { HIDDEN_START } from '../../../desktop/app/native/hidden-start.ts'
import { HOUR, type Life, MINUTE } from '../life.ts'
import { pass, passUntil } from '../made-up-time.ts'
import { type Happening, hasBot, isOff, isOn } from './happening.ts'

const writeNote = (life: Life, bot: string, id: string) =>
  life.askNow(`/api/bots/${bot}/memory/file`, { path: id, text: id }, 'PUT')

function writeFile(life: Life, bot: string, id: string) {
  const [text, path] = [JSON.stringify({ id }), `workspaces/${bot}/${id}`]
  const about = { path, size: `${text.length}`, sha256: hash('sha256', text), offset: '0' }
  return life.askNow(`/api/cloud-send/files?${new URLSearchParams(about)}`, { id })
}

/** A person with their computer and their bots. */
export const EVERYDAY: readonly Happening[] = [
  { name: 'a while passes', weight: 8, run: (_, { between }) => pass(between(1, 40) * MINUTE) },
  { name: 'hours pass', weight: 1, run: (_, { between }) => pass(between(2, 12) * HOUR) },

  { name: 'opens the app', weight: 12, can: isOff, run: ({ laptop }) => laptop.start() },
  {
    name: 'the app starts with the computer, and is opened later',
    weight: 3,
    can: isOff,
    async run({ laptop }, { lasting }) {
      await laptop.start([HIDDEN_START])
      await pass(lasting(1, 3_000) * MINUTE)
      laptop.clickTray()
      await pass(MINUTE)
      assert.ok(laptop.shown(), 'the window stays empty')
    },
  },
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
    name: 'this computer’s server dies at its next changes',
    weight: 3,
    can: isOn,
    async run({ laptop }, { upTo, between }) {
      laptop.serverDiesAt(upTo(60))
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
        life.said.push({ id, bot })
    },
  },
  {
    name: 'has a bot write something down',
    weight: 5,
    can: hasBot,
    async run(life, { one }) {
      const id = `said-${++life.count}`
      const bot = one(life.bots)
      const [kind, write] = one([['note', writeNote] as const, ['file', writeFile] as const])
      const kept = `${kind}-${life.count}`
      life.laptop.touch()
      const done = async () => {
        // Only a bot that is there can answer, and write.
        if (!(await life.askNow(`/api/bots/${bot}/messages`, { text: id, sendId: id }))) return
        life.said.push({ id, bot })
        if (await write(life, bot, kept)) life.said.push({ id: kept, bot })
      }
      await passUntil(done()).catch(() => {})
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
]
