/** Chance that can be had again: the same seed draws the same. */
export function createChance(seed: number) {
  let state = seed >>> 0
  const draw = () => {
    state = (state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  const upTo = (end: number) => Math.floor(draw() * end)
  return {
    draw,
    upTo,
    between: (from: number, to: number) => from + upTo(to - from + 1),
    /** For how long something lasts: most things are soon over, and some go on and on. */
    lasting: (from: number, to: number) => Math.round(from * (to / from) ** draw()),
    one: <Thing>(things: readonly Thing[]): Thing => things[upTo(things.length)] as Thing,
    /** Each thing comes as often as it weighs. */
    weighed<Thing extends { readonly weight: number }>(things: readonly Thing[]): Thing {
      let left = draw() * things.reduce((sum, { weight }) => sum + weight, 0)
      const found = things.find(({ weight }) => {
        left -= weight
        return left < 0
      })
      return found ?? (things.at(-1) as Thing)
    },
  }
}
export type Chance = ReturnType<typeof createChance>
