import { type Clock, wait } from '../../ground/clock.ts'
import type { RowKey, Rows } from './rows.ts'
import type { UpdateRoutes } from './update-routes.ts'

/** Between two looks at a machine. */
export const POLL_MS = 4_000
/** How long a machine may stay busy before it is left as it is. */
export const BUSY_MS = 7_200_000

/** Keeps new chats from starting on a machine, for as long as it is renewed. */
export function createHold(routes: UpdateRoutes) {
  let asked: Promise<unknown> = Promise.resolve()
  return {
    take() {
      const taken = routes.hold()
      asked = Promise.all([asked, taken])
      return taken
    },
    /** Only after all that was asked: a renewal that came later would hold the machine again. */
    letGo: () => asked.then(routes.letGo),
  }
}
export type Hold = ReturnType<typeof createHold>

/** Waits until no chat runs on a machine, and keeps new ones from starting there. */
export async function becomeQuiet(
  key: RowKey,
  { routes, hold, rows, clock }: { routes: UpdateRoutes; hold: Hold; rows: Rows; clock: Clock },
): Promise<'held' | 'unsupported' | 'busy'> {
  const end = clock.now() + BUSY_MS
  for (;;) {
    const running = await chatsOn(routes)
    const found = running === 0 ? await hold.take() : running
    if (found === 'held' || found === 'unsupported') return found
    if (found === undefined || clock.now() >= end) {
      // The machine may have granted what it couldn't answer.
      if (running === 0) void hold.letGo()
      return 'busy'
    }
    rows.write(key, { phase: 'turns', turns: found })
    await wait(clock, POLL_MS)
  }
}

const chatsOn = async (routes: UpdateRoutes) =>
  (await routes.engines())?.activeTurns ?? (await routes.status()).status?.activeTurns
