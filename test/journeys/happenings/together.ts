import type { Chance } from '../chance.ts'
import { MINUTE } from '../life.ts'
import { pass } from '../made-up-time.ts'
import { type Happening, hasBot, isOn, openSettings, perhaps } from './happening.ts'

const post = (body: object, token?: string): RequestInit => ({
  method: 'POST',
  headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
  body: JSON.stringify(body),
})

/** Some times within the next minutes. Whatever happens next comes in between. */
function nowAndThen({ between, lasting }: Chance, run: () => Promise<unknown>) {
  for (let left = between(2, 8); left > 0; left -= 1) setTimeout(() => void perhaps(run()), lasting(1_000, 600_000))
}

/** What goes on by itself while other things happen, as a backup with the organization does: each only begins it. */
const UNDER_WAY: readonly Happening[] = [
  {
    name: 'a phone writes to the bots of this computer, now and then',
    weight: 5,
    can: (life) => isOn(life) && hasBot(life) && life.phones.has(life.laptop),
    run(life, chance) {
      const { laptop, phones } = life
      nowAndThen(chance, async () => {
        const bot = chance.one(life.bots)
        const id = `said-${++life.count}`
        // Nobody follows what is made in another workspace.
        if (!laptop.runsOwnCopy()) return
        const message = post({ text: id, threadId: `${bot}-work`, sendId: id }, phones.get(laptop))
        const { ok } = await laptop.byPhone(`/api/bots/${bot}/messages`, message)
        if (ok) life.said.push({ id, bot })
      })
    },
  },
  {
    name: 'bots of My Cloud work in a folder of this computer, now and then',
    weight: 5,
    can: (life) => isOn(life) && life.hasCloud(),
    async run(life, chance) {
      const phone = await life.phone()
      const { bots } = Object((await phone.call('GET', '/api/bots?messages=0')).body)
      nowAndThen(chance, async () => {
        const text = chance.one(['read plan.md', `write work-${++life.count}.md Done.`])
        await phone.call('POST', `/api/bots/${bots[0].id}/messages`, { text })
      })
    },
  },
]

/** What can come in the middle of it. */
const IN_BETWEEN: readonly Happening[] = [
  {
    name: 'an update restarts the app',
    weight: 3,
    can: isOn,
    async run(life) {
      const { laptop } = life
      await openSettings(life)
      await perhaps(laptop.ask('update:check'))
      await perhaps(laptop.ask('update:install'))
      await pass(MINUTE)
    },
  },
  {
    name: 'pauses lending',
    weight: 1,
    can: (life) => isOn(life) && !life.laptop.isPaused,
    async run(life) {
      const { laptop } = life
      await openSettings(life)
      await laptop.ask('sharing:pause').then(
        () => {
          laptop.isPaused = true
        },
        () => {},
      )
    },
  },
  {
    name: 'lends this computer again',
    weight: 2,
    can: (life) => isOn(life) && life.laptop.isPaused,
    async run(life) {
      const { laptop } = life
      await openSettings(life)
      laptop.isPaused = false
      await perhaps(laptop.ask('sharing:resume'))
    },
  },
  {
    name: 'lets a phone in',
    weight: 4,
    can: (life) => isOn(life) && !life.phones.has(life.laptop),
    async run(life) {
      const { laptop } = life
      await openSettings(life)
      await perhaps(laptop.ask('companion:start'))
      const { pairing } = Object(await perhaps(laptop.ask('companion:pairing', true)))
      if (!pairing) return
      // The app can have died with that.
      const answer = await perhaps(laptop.byPhone('/api/pair', post({ code: pairing.code, deviceName: 'Phone' })))
      if (answer?.ok) life.phones.set(laptop, Object(await answer.json()).token)
    },
  },
  {
    name: 'removes the phone',
    weight: 1,
    can: (life) => isOn(life) && life.phones.has(life.laptop),
    async run(life) {
      const { laptop, phones, shutOut } = life
      await openSettings(life)
      const { devices = [] } = Object(await perhaps(laptop.ask('companion:state')))
      const left = Object(await perhaps(laptop.ask('companion:revoke', devices[0]?.id)))
      if (!devices.length || left.devices?.length !== 0) return
      shutOut.push([laptop, phones.get(laptop) ?? ''])
      phones.delete(laptop)
    },
  },
]

export const TOGETHER = [...UNDER_WAY, ...IN_BETWEEN]
