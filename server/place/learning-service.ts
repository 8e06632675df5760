import { existsSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'
import { jsonFile } from '../../desktop/ground/json-file.ts'

const A_DAY_OF_WINDOWS = 144

const share = v.exactOptional(v.pipe(v.number(), v.minValue(0), v.maxValue(1)))
const seconds = v.pipe(v.number(), v.integer(), v.minValue(0))

/** Anything else is refused: a name could hide in it. */
export const desktopActivity = v.strictObject({
  kind: v.literal('desktop_activity'),
  purpose: v.literal('routine_learning'),
  idempotency_key: v.pipe(v.string(), v.regex(/^desktop:[\d-]+T[\d:.]+Z$/)),
  occurred_at: v.pipe(v.string(), v.isoTimestamp()),
  context: v.strictObject({
    desktop: v.strictObject({
      window_s: seconds,
      active_s: seconds,
      idle_s: seconds,
      app_share: v.strictObject({
        email: share,
        calendario: share,
        chat: share,
        navegador: share,
        documentos: share,
        codigo: share,
        reuniao: share,
        outro: share,
      }),
      switches: seconds,
      focus_streak_s: seconds,
    }),
    hour: v.pipe(v.number(), v.minValue(0), v.maxValue(24)),
    weekend: v.boolean(),
  }),
})
type DesktopActivity = v.InferOutput<typeof desktopActivity>

/**
 * Plays the person's learning service: it keeps what it was told for a day. That lies in a file of its own, which goes into
 * no backup and to no other place.
 */
export function createLearningService({ dataDir }: { dataDir: string }) {
  const path = join(dataDir, 'learned-routines.json')
  const file = jsonFile(path)
  const told = (): readonly DesktopActivity[] =>
    existsSync(path) ? v.parse(v.array(desktopActivity), file.read()) : []

  return {
    take(event: DesktopActivity) {
      const before = told().filter((one) => one.idempotency_key !== event.idempotency_key)
      file.write([...before, event].slice(-A_DAY_OF_WINDOWS))
    },
    last: () => told().at(-1),
  }
}
