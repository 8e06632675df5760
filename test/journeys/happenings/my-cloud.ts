import { type Happening, hasBot, isOn } from './happening.ts'

/** The person signs in, and says where their bots live. */
export const MY_CLOUD: readonly Happening[] = [
  { name: 'signs in', weight: 6, can: isOn, run: (life) => life.signIn('ana@example.com') },
  {
    name: 'picks the bots that move to My Cloud',
    weight: 4,
    can: (life) => isOn(life) && hasBot(life),
    async run(life, { one }) {
      life.hasSent = true
      await life.laptop
        .ask('cloud-send:move-bots', [one(life.bots)], { folder: false, commands: false })
        .catch(() => {})
    },
  },
  {
    name: 'has everything move to My Cloud',
    weight: 3,
    can: isOn,
    async run(life) {
      life.hasSent = true
      await life.laptop.ask('cloud-send:move-everything').catch(() => {})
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
    async run(life, { one }) {
      const stays = one([true, false])
      life.hasSent ||= !stays
      await life.laptop.ask('one-home:keep-set', stays).catch(() => {})
    },
  },
]
