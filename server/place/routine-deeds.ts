import type { Clock } from '../clock.ts'
import type { Automations } from '../workspace/automations.ts'
import type { Deed } from './deeds.ts'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
const LONGEST_TITLE = 120

/** "in 2 minutes work 30" becomes a routine of every day, and "stop your routines" ends all that a bot has. */
export function routineDeeds({
  automations,
  clock,
}: {
  automations: () => Automations
  clock: Clock
}): readonly Deed[] {
  return [
    {
      told: /^in (\d{1,4}) minutes? (.+)$/is,
      does({ bot }, minutes, prompt = '') {
        if (!bot) throw new Error('only a bot’s own chat can have routines.')
        const from = clock.now() + Number(minutes) * MINUTE_MS
        const title = prompt.slice(0, LONGEST_TITLE)
        automations().add('routine', { botId: bot, title, prompt, every: DAY_MS, from, enabled: true })
        return { says: `I’ll do that every day, and for the first time in ${minutes} min: ${prompt}` }
      },
    },
    {
      told: /^stop your routines$/i,
      does: ({ bot }) => ({ says: `Stopped. There were ${automations().turnOff(bot).length}.` }),
    },
  ]
}
