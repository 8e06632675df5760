import { existsSync } from 'node:fs'
import { isReplacedNext } from '../../../server/workspace/backup.ts'
import { type Life, MINUTE } from '../life.ts'
import { pass, passUntil } from '../made-up-time.ts'
import { heldAt, putBack, standsAt } from '../promises.ts'
import { type Happening, isOn, openSettings, perhaps } from './happening.ts'

const isSignedIn = ({ laptop }: Life) => existsSync(laptop.file('company-connection.bin'))

/** This computer belongs to an organization, which keeps backups of it. */
export const ORGANIZATION: readonly Happening[] = [
  {
    name: 'signs this computer in with the organization',
    weight: 3,
    can: (life) => isOn(life) && !isSignedIn(life),
    async run(life) {
      const { laptop, world } = life
      const { origin } = await life.organization()
      await openSettings(life)
      await perhaps(laptop.ask('organization:begin', { portalOrigin: origin }))
      const code = URL.parse(String(laptop.desktop().seen.opened.at(-1)))?.searchParams.get('code')
      const body = JSON.stringify({ code, email: 'ana@example.com' })
      await perhaps(passUntil(world.fetch(`${origin}/enroll/device`, { method: 'POST', body })))
      await pass(MINUTE)
    },
  },
  {
    // It goes on while other things happen.
    name: 'begins a backup with the organization',
    weight: 5,
    can: (life) => isOn(life) && isSignedIn(life),
    async run(life, { lasting }) {
      const { laptop, backups } = life
      await openSettings(life)
      const holds = heldAt(life, laptop)
      const making = laptop.call('company-backups:create', { clientState: {} })
      making.then(
        (backup) => backups.set(Object(backup).id, holds),
        () => {},
      )
      await pass(lasting(1, 60_000))
    },
  },
  {
    name: 'puts the last backup in place of what is here',
    weight: 3,
    can: (life) => isOn(life) && life.backups.size > 0,
    async run(life) {
      const { laptop, backups } = life
      const [id, holds] = [...backups].at(-1) ?? []
      // Bots that have left since would live twice, as the person says.
      if (!holds?.bots.every((bot) => standsAt(laptop, bot) === 'lives')) return
      await openSettings(life)
      // Nobody replaces what bots work on.
      await pass(MINUTE)
      const preview = Object(await perhaps(laptop.ask('company-backups:preview', { id })))
      await perhaps(laptop.ask('company-backups:restore', { id: preview.id, confirmation: 'REPLACE' }))
      await laptop.quit()
      if (isReplacedNext(laptop.dataDir)) putBack(life, holds)
      await laptop.start()
    },
  },
]
