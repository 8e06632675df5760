import { ask } from '../ground/requests.ts'
import { localOnly } from '../pages/senders/local-origin.ts'
import { createAwakeHold } from '../presence/awake/awake-hold.ts'
import { createRoutineWake } from '../presence/awake/routine-wake.ts'
import type { Everywhere } from './everywhere.ts'

const ANSWER_MS = 5_000

/** What keeps this computer from falling asleep: so far, its routines. */
export function wireAwake({ shell: { hub, power }, path, launch, server, log }: Everywhere) {
  const holdFor = (owner: string) => createAwakeHold({ owner, keepAwake: power.keepAwake, log })
  const routines = createRoutineWake({
    file: path('routine-wake.json'),
    async askServer() {
      if (!server.ready || launch.quitting) return undefined
      // As anybody may: no owner's header goes along.
      const answer = await ask(`http://127.0.0.1:${server.port}/api/routines/wake`, {
        fetch,
        signal: AbortSignal.timeout(ANSWER_MS),
      })
      return answer.outcome === 'answer' && answer.ok ? answer.json : undefined
    },
    power,
    hold: holdFor('routines'),
  })
  const channels: Readonly<Record<string, (given: unknown) => unknown>> = {
    'routines:wake-state': routines.look,
    'routines:keep-awake': (on) => routines.choose(Boolean(on)),
  }
  for (const [channel, answer] of Object.entries(channels))
    hub.answer(
      channel,
      localOnly(channel, (_from, given) => answer(given)),
    )

  return { routines, close: routines.stop }
}
