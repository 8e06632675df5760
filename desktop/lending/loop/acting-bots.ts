import type { Clock } from '../../ground/clock.ts'
import type { ActingBot } from './job-forms.ts'

const SHOWN_MS = 30_000

/** The bots that work on this computer, or did a moment ago, in the order in which they came. */
export function createActingBots({ clock, changed }: { readonly clock: Clock; changed(): void }) {
  const bots = new Map<string, { readonly place: string; readonly bot: ActingBot; callOff(): void }>()

  return {
    at: (place: string) => [...bots.values()].flatMap((one) => (one.place === place ? [one.bot] : [])),
    /** A bot's job begins. Answers what to do at its end. */
    begin(place: string, bot: ActingBot): () => void {
      const key = JSON.stringify([place, bot.name])
      bots.get(key)?.callOff()
      const acting = { place, bot, callOff() {} }
      bots.set(key, acting)
      return () => {
        // It was forgotten, or has begun something else.
        if (bots.get(key) !== acting) return
        acting.callOff = clock.after(SHOWN_MS, () => {
          bots.delete(key)
          changed()
        })
      }
    },
    forget(place: string) {
      for (const [key, one] of bots) {
        if (one.place !== place) continue
        one.callOff()
        bots.delete(key)
      }
    },
  }
}
export type ActingBots = ReturnType<typeof createActingBots>
