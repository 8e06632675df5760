// Taken at once, so that a test may put its own timers in place of the real ones.
const { setImmediate, setTimeout, performance } = globalThis

/** The next turn of the event loop. */
export const nextTurn = () => new Promise<void>((go) => setImmediate(go))

/** What `find` answers as soon as it answers something. A wait in vain fails with these words. */
export async function until<Found>(
  what: string,
  find: () => Found | undefined | false | Promise<Found | undefined | false>,
  limit = 1000,
): Promise<Found> {
  const start = performance.now()
  for (let looks = 0; ; looks += 1) {
    const found = await find()
    if (found !== undefined && found !== false) return found
    if (performance.now() - start > limit) throw new Error(`waited in vain for ${what}`)
    // What happens in memory takes a few turns; what takes longer needs the processor itself.
    if (looks < 50) await nextTurn()
    else await new Promise((go) => setTimeout(go, 10))
  }
}
