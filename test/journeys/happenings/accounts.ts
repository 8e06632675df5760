import type { Chance } from '../chance.ts'
import { type Life, MINUTE } from '../life.ts'
import { pass } from '../made-up-time.ts'
import { type Happening, isOff, isOn, perhaps } from './happening.ts'
import { MY_CLOUD } from './my-cloud.ts'

/** The ways from one account to another, or to none. */
const CHANGES: readonly Happening[] = [
  {
    name: 'Ben signs in beside Ana',
    weight: 2,
    can: isOn,
    run: (life) => life.signInBeside('ben@example.com'),
  },
  {
    name: 'a click on a place of the other account puts that one in use',
    weight: 3,
    can: isOn,
    run: (life, { one }) => life.turnTo(life.laptop, (others) => one(others)),
  },
  {
    // For one that has ended, too.
    name: 'Ben signs in with the browser',
    weight: 1,
    can: isOn,
    run: (life) => life.signIn('ben@example.com'),
  },
  {
    name: 'the account in use leaves this computer',
    weight: 1,
    can: isOn,
    async run({ laptop }) {
      const { active } = Object(await perhaps(laptop.askOnSheet('accounts:list')))
      if (active) await perhaps(laptop.askOnSheet('accounts:sign-out', active.id))
    },
  },
]

/** What goes wrong in the middle of one, and how it ends. */
const TROUBLES: readonly {
  readonly name: string
  begin(life: Life, chance: Chance): void
  end(life: Life): void
}[] = [
  {
    name: 'the app dies',
    begin: ({ laptop }, { upTo }) => laptop.dieAt(upTo(40)),
    end: ({ laptop }) => laptop.dieAt(Number.POSITIVE_INFINITY),
  },
  {
    name: 'the keyring is locked',
    begin: ({ laptop }, { one }) => laptop.setKeyring(one(['locked', 'refused'])),
    end: ({ laptop }) => laptop.setKeyring('open'),
  },
  {
    name: 'the network is gone',
    begin: ({ laptop }) => laptop.setOnline(false),
    end: ({ laptop }) => laptop.setOnline(true),
  },
  {
    name: 'the service answers late',
    begin: (life, { between }) => life.trouble('hosted', { after: between(3, 19) * 1_000 }),
    end: (life) => life.trouble('hosted'),
  },
  {
    name: 'the service takes things and its answers are lost',
    begin: (life, { upTo }) => life.trouble('hosted', { nth: upTo(8) + 1, times: upTo(4) + 1, fate: 'lost' }),
    end: (life) => life.trouble('hosted'),
  },
  {
    name: 'My Cloud answers late',
    begin: (life, { between }) => life.trouble('cloud', { after: between(3, 29) * 1_000 }),
    end: (life) => life.trouble('cloud'),
  },
  {
    name: 'the service is silent',
    begin: (life) => life.trouble('hosted', { fate: 'never' }),
    end: (life) => life.trouble('hosted'),
  },
]

/** Ana and Ben share this computer, each with an account and a Cloud of their own. */
export const ACCOUNTS: readonly Happening[] = [
  ...CHANGES,
  ...TROUBLES.map(
    ({ name, begin, end }): Happening => ({
      name: `${name} while accounts change`,
      weight: 0.5,
      can: isOn,
      async run(life, chance) {
        const { run } = chance.one([...CHANGES, ...MY_CLOUD.filter(({ name }) => /^signs/.test(name))])
        begin(life, chance)
        try {
          await run(life, chance)
          await pass(chance.lasting(1, 300) * 1_000)
        } finally {
          end(life)
        }
      },
    }),
  ),
  {
    name: 'turns to the other account while My Cloud wakes',
    weight: 1,
    can: isOn,
    async run(life, { between }) {
      const { laptop } = life
      life.trouble('cloud', { after: between(15, 60) * 1_000 })
      await laptop.kill()
      await laptop.start()
      await pass(between(1, 20) * 1_000)
      const { email } = Object(await perhaps(laptop.ask('accounts:who')))
      await life.turnTo(laptop, (others) => others.find((other) => other.email !== email))
      await pass(2 * MINUTE)
      life.trouble('cloud')
    },
  },
  {
    name: 'opens the team that both are in',
    weight: 2,
    can: isOn,
    async run({ laptop }) {
      const { places = [] } = Object(await perhaps(laptop.askOnSheet('workspaces:places')))
      const team = places.find(({ name }: { name: string }) => name === 'Acme')
      if (team) await perhaps(laptop.askOnSheet('workspaces:open', team.id))
    },
  },
  {
    name: 'clears a saved sign-in that can’t be read',
    weight: 1,
    can: isOff,
    async run({ laptop }, { between }) {
      laptop.setKeyring('locked')
      await laptop.start()
      await pass(between(3, 6) * MINUTE)
      await perhaps(laptop.ask('cloud-account:resetSaved'))
      laptop.setKeyring('open')
      await pass(1_000)
    },
  },
  {
    name: 'the service ends the sign-in in use',
    weight: 1,
    can: isOn,
    async run({ laptop, hosted }, { lasting }) {
      const { deviceId } = Object(await perhaps(laptop.ask('cloud-account:state')))
      if (deviceId) hosted.accounts().endDevice(deviceId)
      await pass(lasting(1, 90) * MINUTE)
    },
  },
]
