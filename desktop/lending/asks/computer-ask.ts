import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'

/** What a bot of one of the person's Clouds needs of this computer, and can't have now. */
export type ComputerAsk = v.InferOutput<typeof ask>

/** What came of it here. Where it was turned on, the Cloud sees that by itself. */
export interface AskAnswer {
  readonly id: string
  readonly outcome: 'turning-on' | 'declined' | 'failed'
  readonly reason?: string | undefined
}

/** Whatever else a Cloud gives as a reason is nothing that could be mended here. */
const REASONS = [
  ...['paused', 'terminal-off'],
  ...['starting', 'permissions', 'blocked', 'off', 'not-running', 'unsupported'],
] as const satisfies readonly string[]

const whole = v.pipe(v.number(), v.safeInteger())
const ask = v.object({
  id: v.string(),
  need: v.fallback(v.picklist(['screen', 'folders', 'terminal']), 'screen'),
  reason: v.fallback(v.picklist(REASONS), 'unsupported'),
  bot: v.fallback(v.string(), ''),
  /** In the bot's own words. */
  why: v.fallback(v.optional(v.string()), undefined),
  /** "turning-on": the person has tapped, and the Cloud waits for this computer. */
  state: v.fallback(v.string(), ''),
  /** How often they tapped on its card in the chat. */
  turnOn: v.fallback(whole, 0),
})
const readAsk = cleaner(ask)
const readPoll = cleaner(
  v.object({
    version: v.fallback(v.optional(whole), undefined),
    asks: v.fallback(v.array(v.unknown()), []),
  }),
)

export function readAsks(answer: unknown) {
  const { version, asks = [] } = readPoll(answer) ?? {}
  return { version, asks: asks.flatMap((one) => readAsk(one) ?? []) }
}
