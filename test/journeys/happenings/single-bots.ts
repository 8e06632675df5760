import { globSync, readFileSync } from 'node:fs'
import { HOUR, type Life, MINUTE, OWN_HOME } from '../life.ts'
import { pass, passUntil } from '../made-up-time.ts'
import { loseHome, standsAt } from '../promises.ts'
import { type Happening, hasBot, isOn, openSettings, perhaps } from './happening.ts'

/** This computer's own page is one of a workspace that nobody uses once everything lives elsewhere. */
const isHome = (life: Life) => isOn(life) && !life.isAway()

/** All bots live on the server Garage, or are on their way there. */
export const isGarageHome = ({ journal, laptop }: Life) =>
  ![undefined, 'back'].includes(journal(laptop, OWN_HOME).phase)

/** The person's own bots that the page on screen lists: those that live there, or those that only have a line there. */
async function botsShown({ laptop, bots }: Life, areHere: boolean): Promise<string[]> {
  const { origin, protocol } = URL.parse(laptop.shown()) ?? {}
  // The startup screen lists none, nor does a page that is still on its way.
  if (!protocol?.startsWith('http')) return []
  const answer = await perhaps(passUntil(laptop.fetch(`${origin}/api/bots`)))
  const { bots: listed = [] } = answer instanceof Response && answer.ok ? Object(await answer.json()) : {}
  return listed.flatMap(({ id, movedTo }: { id: string; movedTo?: object }) =>
    bots.includes(id) && !movedTo === areHere ? id : [],
  )
}

/** My Cloud may still list a bot that it shared with this computer, and that has its home here or elsewhere since. */
function isCopy({ laptop, sharesBots }: Life, bot: string): boolean {
  const here = standsAt(laptop, bot)
  if (here === 'unknown' || here === 'stopped') return false
  if (here !== 'lives') return here.team.id !== 'my-cloud'
  return !sharesBots()
}

async function openMyCloud({ laptop }: Life) {
  const { places = [] } = Object(await perhaps(laptop.askOnSheet('workspaces:places')))
  const mine = places.find(({ name }: { name: string }) => name === 'My Cloud')
  if (mine) await perhaps(laptop.askOnSheet('workspaces:open', mine.id))
}

/** The person sends single bots from place to place, and the places do as they like. */
export const SINGLE_BOTS: readonly Happening[] = [
  {
    name: 'adds the server Garage',
    weight: 4,
    can: (life) => isHome(life) && !life.gaveUpGarage,
    async run(life) {
      const { laptop, garage } = life
      await openSettings(life)
      await perhaps(laptop.ask('places-together:set', true))
      await perhaps(laptop.ask('workspaces:add', 'link', garage.origin, garage.admit()))
      await openSettings(life)
      // The app looks at a new place by itself.
      await pass(3 * MINUTE)
    },
  },
  {
    name: 'makes Garage the home of all bots',
    weight: 2,
    // My Cloud would keep copies of those that it has.
    can: (life) =>
      isHome(life) && !(life.hasCloud() && life.bots.some((bot) => standsAt(life.cloud, bot) !== 'unknown')),
    async run(life) {
      await openSettings(life)
      const [server] = ((await perhaps(life.laptop.ask('workspaces:home-offers'))) ?? []) as readonly string[]
      if (server) await perhaps(life.laptop.ask('workspaces:make-home', server))
    },
  },
  {
    name: 'takes Garage off the list',
    weight: 1,
    can: isOn,
    async run(life) {
      const { laptop } = life
      const wasHome = isGarageHome(life)
      const { places = [] } = Object(await perhaps(laptop.askOnSheet('workspaces:places')))
      const garage = places.find(({ name }: { name: string }) => name === 'Garage')
      if (garage) await perhaps(laptop.askOnSheet('workspaces:remove', garage.id))
      // The app may have died of it, before or after it was written down.
      const [saved = ''] = globSync('*environments*.json', { cwd: laptop.file('') })
      if (!wasHome || readFileSync(laptop.file(saved), 'utf8').includes(life.garage.origin)) return
      life.gaveUpGarage = true
      loseHome(life, { automations: 'off' })
    },
  },
  {
    name: 'sends a bot to Garage',
    weight: 7,
    can: (life) => isHome(life) && hasBot(life),
    async run(life, { one }) {
      await openSettings(life)
      // The page asks again as soon as the servers have answered.
      await perhaps(life.laptop.ask('place-move:state'))
      await pass(5_000)
      const { places = [] } = Object(await perhaps(life.laptop.ask('place-move:state')))
      const bots = await botsShown(life, true)
      if (places.length && bots.length) await perhaps(life.laptop.ask('place-move:start', one(bots), places[0].key))
    },
  },
  {
    name: 'has a bot come back to this computer',
    weight: 5,
    can: (life) => isHome(life) && hasBot(life),
    async run(life, { one }) {
      await openSettings(life)
      const bots = await botsShown(life, false)
      if (bots.length) await perhaps(life.laptop.ask('place-move:start', one(bots), 'computer'))
    },
  },
  {
    name: 'calls a bot’s move off',
    weight: 2,
    can: (life) => isHome(life) && hasBot(life),
    run: (life, { one }) =>
      openSettings(life).then(() => perhaps(life.laptop.ask('place-move:cancel', one(life.bots)))),
  },
  {
    name: 'has a move tried again',
    weight: 1,
    can: isHome,
    run: (life) => openSettings(life).then(() => perhaps(life.laptop.ask('place-move:retry'))),
  },
  {
    name: 'moves a bot from My Cloud into the team',
    weight: 3,
    can: (life) => isOn(life) && hasBot(life),
    async run(life, { one }) {
      await openMyCloud(life)
      const bots = (await botsShown(life, true)).filter((bot) => !isCopy(life, bot))
      const bot = bots.length && one(bots)
      if (bot) await perhaps(life.laptop.ask('cloud-send:team-move-coded', bot, life.acme.identity(), bot))
    },
  },
  {
    name: 'Garage starts again',
    weight: 2,
    async run({ garage }, { lasting }) {
      await garage.stop()
      await pass(lasting(1, 90) * MINUTE)
      await garage.start()
    },
  },
  {
    name: 'Garage takes things and its answers are lost',
    weight: 3,
    async run(life, { upTo, between, lasting }) {
      life.trouble('garage', { at: 'P', nth: upTo(40) + 1, times: between(1, 3), fate: 'lost' })
      await pass(lasting(1, 60) * MINUTE)
      life.trouble('garage')
    },
  },
  {
    name: 'another computer answers at Garage’s address for a while',
    weight: 1,
    async run({ garage }, { between }) {
      garage.wish({ record: false, identity: '00000000-0000-4000-8000-000000000000' })
      await pass((between(1, 4) * HOUR) / 2)
      garage.wish({ record: false })
    },
  },
]
