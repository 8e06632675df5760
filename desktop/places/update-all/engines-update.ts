import { type Clock, wait } from '../../ground/clock.ts'
import { BUSY_MS, POLL_MS } from './quiet.ts'
import type { Rows } from './rows.ts'
import { isSettled } from './survey.ts'
import type { UpdateRoutes } from './update-routes.ts'

/** Has a machine update its coding engines, each once no chat uses it. Answers whether all are new now. */
export async function updateEngines(
  key: string,
  { routes, rows, clock }: { routes: UpdateRoutes; rows: Rows; clock: Clock },
): Promise<boolean> {
  rows.write(key, { phase: 'updating', turns: undefined })
  const end = clock.now() + BUSY_MS
  let answer = await routes.engines({ press: true })
  while (answer) {
    const { running, activeTurns, engines } = answer
    if (!running) {
      const left = engines.filter((engine) => !isSettled(engine))
      const failed = left.find(({ state }) => state === 'failed')
      if (failed) {
        rows.fail(key, { why: 'engine', engine: failed.name, reason: failed.reason?.slice(0, 200) })
        return false
      }
      if (left.length === 0) {
        rows.done(key)
        return true
      }
      rows.write(key, { phase: 'engines-waiting', turns: activeTurns })
    }
    if (clock.now() >= end) {
      rows.fail(key, { why: 'chats' })
      return false
    }
    await wait(clock, POLL_MS)
    answer = await routes.engines({ press: !running && activeTurns === 0 })
  }
  rows.fail(key, { why: 'unreachable' })
  return false
}
