import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { installationOf } from '../../../desktop/moves/one-home/this-computer.ts'
import { readEnvironmentId } from '../../../desktop/this-computer/workspaces/own-copy-files.ts'
import { SERVER } from '../computer.ts'
import { HOUR, type Life, MINUTE } from '../life.ts'
import { pass } from '../made-up-time.ts'
import { loseHome } from '../promises.ts'
import { EVERYDAY } from './everyday.ts'
import { type Happening, isOff, isOn } from './happening.ts'
import { MY_CLOUD } from './my-cloud.ts'
import { isGarageHome } from './single-bots.ts'

const hasCloud = (life: Life) => life.hasCloud()

/** What the bots did there comes home, if that was their home and no other one is named for it. */
function endMyCloud(life: Life, { comesHome }: { readonly comesHome: boolean }) {
  const { hosted, cloud, journal, sharesBots } = life
  const wasHome = ['switch', 'done', 'keeping'].includes(journal().phase ?? '')
  const goOnElsewhere = wasHome || (!comesHome && sharesBots())
  hosted.clouds().end(cloud.identity())
  if (!wasHome || !comesHome) loseHome(life, { automations: goOnElsewhere ? 'off' : 'on' })
}

/** While another account is in use or the sign-in has ended, the app can't hear how My Cloud is. */
async function hearsOfMyCloud({ laptop }: Life) {
  const { status, account } = Object(await laptop.ask('cloud-account:state').catch(() => undefined))
  return status === 'connected' && account.email === 'ana@example.com'
}

async function payForMyCloud({ hosted, cloud }: Life) {
  // Nothing is due before the app has heard of it.
  await pass(20 * MINUTE - (Date.now() % (20 * MINUTE)) + 1_000)
  hosted.clouds().goOn(cloud.identity())
  await pass(10 * MINUTE)
}

/** The home of the bots changes by itself, and the person's computers have troubles of their own. */
export const HOMES: readonly Happening[] = [
  {
    name: 'My Cloud ends',
    weight: 1,
    can: hasCloud,
    run(life) {
      // Another computer can have been the first to tell the service of its move, though it had nothing to bring.
      const [home] = life.hosted.accounts().of('ana@example.com').movedFrom ?? []
      // A laptop that was never opened has none, and one that lost its bots' folder since they moved is still the same.
      const { knownAs: id = readEnvironmentId(life.laptop.dataDir) ?? '' } = life.journal()
      endMyCloud(life, { comesHome: !home || home.installationId === installationOf(id) })
    },
  },
  {
    name: 'My Cloud ends, and its things go to another computer',
    weight: 0.5,
    can: hasCloud,
    run(life) {
      const accounts = life.hosted.accounts()
      const { id } = accounts.of('ana@example.com')
      accounts.setMovedFrom(id, [{ installationId: installationOf('studio'), name: 'Studio' }])
      endMyCloud(life, { comesHome: false })
    },
  },
  {
    name: 'My Cloud is deleted',
    weight: 0.5,
    can: hasCloud,
    async run(life) {
      endMyCloud(life, { comesHome: false })
      life.hosted.clouds().change(life.cloud.identity(), { status: 'deleted' })
      await life.cloud.stop()
    },
  },
  {
    name: 'My Cloud is paid for again',
    weight: 0.5,
    // It would keep copies of what lives at Garage by now.
    can: (life) => isOn(life) && life.cloudIs() === 'ended' && !isGarageHome(life),
    async run(life) {
      if (await hearsOfMyCloud(life)) await payForMyCloud(life)
    },
  },
  {
    name: 'My Cloud stops until it is paid for',
    weight: 1,
    can: (life) => isOn(life) && hasCloud(life),
    async run(life, { lasting }) {
      if (!(await hearsOfMyCloud(life))) return
      life.hosted.clouds().stopForPayment(life.cloud.identity())
      await pass(lasting(1, 180) * MINUTE)
      await payForMyCloud(life)
    },
  },
  {
    name: 'loses the folder that the bots left',
    weight: 0.5,
    can: (life) => isOff(life) && life.hasCloud() && life.journal().phase === 'done' && !life.desk,
    run({ laptop }) {
      for (const name of readdirSync(laptop.dataDir)) rmSync(join(laptop.dataDir, name), { recursive: true })
    },
  },
  {
    name: 'the disk is full for a while',
    weight: 2,
    async run({ laptop }, { lasting }) {
      laptop.setDiskFull(true)
      await pass(lasting(1, 90) * MINUTE)
      laptop.setDiskFull(false)
      // An app that couldn't open its data, or start its server there, says so on its page and waits for the person.
      const isServed = () =>
        laptop.desktop().seen.children.some(({ running, options }) => running && options.name === SERVER)
      if (laptop.isOn() && (laptop.shown().startsWith('data:') || !isServed())) {
        await laptop.kill()
        await laptop.start()
      }
    },
  },
  {
    name: 'My Cloud’s disk is full for a while',
    weight: 2,
    async run({ cloud }, { between }) {
      cloud.wish({ record: false, fullDisk: true })
      await pass(between(1, 90) * MINUTE)
      cloud.wish({ record: false })
    },
  },
  {
    name: 'opens the app while the keyring is locked',
    weight: 3,
    can: isOff,
    async run({ laptop }, { one, between }) {
      laptop.setKeyring(one(['locked', 'refused']))
      await laptop.start()
      await pass(between(0, 30) * MINUTE)
      laptop.setKeyring('open')
    },
  },
  {
    name: 'the app goes by a wrong clock for a while',
    weight: 1,
    can: isOn,
    async run({ laptop }, { one, between, lasting }) {
      laptop.setClockOff(one([-1, 1]) * between(1, 30) * HOUR)
      await pass(lasting(1, 600) * MINUTE)
      laptop.setClockOff(0)
    },
  },
  {
    name: 'has a second computer',
    weight: 1,
    can: ({ desk }) => !desk,
    run: (life) =>
      life.atDesk(async (desk) => {
        await desk.start()
        await life.signIn('ana@example.com')
      }),
  },
  // Most of the time they sit at the first one.
  ...[...EVERYDAY, ...MY_CLOUD].map(
    ({ name, weight, can, run }): Happening => ({
      name: `${name}, at the second computer`,
      weight: weight / 4,
      can: (life) => life.desk !== undefined && (can?.({ ...life, laptop: life.desk }) ?? true),
      run: (life, chance) => life.atDesk(() => run(life, chance)),
    }),
  ),
]
