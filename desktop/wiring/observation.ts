import { existsSync } from 'node:fs'
import { onFirstUse } from '../ground/first-use.ts'
import { reasonOf } from '../ground/steps.ts'
import { localOnly } from '../pages/senders/local-origin.ts'
import type { Everywhere } from './everywhere.ts'

/** What the person's learning service sees of their use, if they want it. Until then none of it is even loaded. */
export function wireObservation(needs: Everywhere) {
  const { shell, path, log } = needs
  const file = path('routine-observation.json')
  const observation = onFirstUse(async () =>
    (await import('./open-observation.ts')).openObservation({ ...needs, file }),
  )

  const answer = (channel: string, run: (given: unknown) => unknown) =>
    shell.hub.answer(
      channel,
      localOnly(channel, (_from, given) => run(given)),
    )
  answer('routine-observation:state', async () => (await observation.open()).state())
  answer('routine-observation:set', async (on) => (await observation.open()).set(on === true))

  return {
    start() {
      if (!existsSync(file)) return
      observation
        .open()
        .then(({ start }) => start())
        .catch((error) => log(`routine observation: ${reasonOf(error)}`))
    },
    close: () => observation.opened()?.stop(),
  }
}
