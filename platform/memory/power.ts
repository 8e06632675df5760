import { createEmitter } from '../emitter.ts'
import type { Power } from '../power.ts'

type PowerEvent = 'suspend' | 'resume' | 'lock' | 'unlock' | 'mains' | 'battery'

export function createPower({ canHold }: { canHold: boolean }) {
  const events = createEmitter<Record<PowerEvent, undefined>>()
  const moves = createEmitter<Record<'move', undefined>>()
  const holds = new Set<{ readonly reason: string; lost?(): void }>()
  let idle: number | undefined = 0
  let locked = false
  let battery = false
  let online = true

  const power: Power = {
    idle: () => idle,
    screenLocked: () => locked,
    onBattery: () => battery,
    supplyKnown: async () => {},
    online: () => online,
    onMove: (run) => moves.on('move', run),
    keepAwake(reason, lost) {
      const hold = { reason, ...(lost && { lost }) }
      if (canHold) holds.add(hold)
      return { held: async () => holds.has(hold), end: () => void holds.delete(hold) }
    },
    beforeSleep: (_, work) => events.on('suspend', () => void work()),
    on: events.on,
  }

  return {
    power,
    system: {
      /** The computer sleeps or wakes, its screen locks or unlocks, it gains or loses the mains. */
      power(event: PowerEvent) {
        if (event === 'lock' || event === 'unlock') locked = event === 'lock'
        if (event === 'mains' || event === 'battery') battery = event === 'battery'
        events.emit(event, undefined)
      },
      /** Nobody has touched the computer for so many seconds; undefined when it can't tell. */
      setIdle(seconds: number | undefined) {
        idle = seconds
      },
      /** Every hold ends by itself; with `refusing`, no other is granted until `grantHolds`. */
      loseHolds({ refusing = false } = {}) {
        canHold = !refusing
        for (const hold of [...holds]) {
          holds.delete(hold)
          hold.lost?.()
        }
      },
      grantHolds() {
        canHold = true
      },
      /** It joins or leaves a network. */
      move: () => moves.emit('move', undefined),
      setOnline(value: boolean) {
        online = value
      },
    },
    seen: {
      /** Why the computer is being kept awake. */
      get awake() {
        return [...holds].map(({ reason }) => reason)
      },
    },
  }
}
