import { MINUTE } from '../life.ts'
import { pass } from '../made-up-time.ts'
import { type Happening, isOff, isOn } from './happening.ts'

const perhaps = (asked: Promise<unknown>) => asked.catch(() => undefined)

/** Ana and Ben share this computer, each with an account and a Cloud of their own. */
export const ACCOUNTS: readonly Happening[] = [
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
    name: 'the account in use leaves this computer',
    weight: 1,
    can: isOn,
    async run({ laptop }) {
      const { active } = Object(await perhaps(laptop.askOnSheet('accounts:list')))
      if (active) await perhaps(laptop.askOnSheet('accounts:sign-out', active.id))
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
