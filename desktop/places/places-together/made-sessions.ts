import * as v from 'valibot'
import { cleaner, fittingEntries } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { isServerKey, type ServerKey } from './listed-bots.ts'
import { sessionId } from './place-session.ts'

const MAX_IDS = 10

const cleanId = cleaner(sessionId)
const ids = v.pipe(
  v.array(v.unknown()),
  v.transform((list) => list.flatMap((id) => cleanId(id) ?? []).slice(-MAX_IDS)),
)
const document = v.object({ v: v.literal(1), made: fittingEntries(ids, isServerKey) })
type Made = v.InferOutput<typeof document>['made']

/**
 * Remembers which sessions were opened at servers, by their ids alone, so that the next launch can end what a killed one
 * left behind.
 */
export function createMadeSessions({ file, log }: { file: JsonFile; log: Log }) {
  let held: Made | undefined

  function current(): Made {
    if (held) return held
    held = {}
    try {
      held = v.parse(document, file.read()).made
    } catch {
      // None, or one that can't be read.
    }
    return held
  }

  function put(key: ServerKey, ids: readonly string[]) {
    const { [key]: _, ...others } = current()
    held = ids.length > 0 ? { ...others, [key]: ids.slice(-MAX_IDS) } : others
    try {
      file.write({ v: 1, made: held })
    } catch (error) {
      log(`place chat: could not keep which sessions were made (${reasonOf(error)})`)
    }
  }

  const of = (key: ServerKey): readonly string[] => current()[key] ?? []
  return {
    of,
    servers: () => Object.keys(current()).filter(isServerKey),
    add: (key: ServerKey, id: string) => put(key, [...of(key), id]),
    /** Only these: others may have been made since they were read. */
    remove(key: ServerKey, ended: readonly string[]) {
      const left = of(key).filter((id) => !ended.includes(id))
      if (left.length < of(key).length) put(key, left)
    },
  }
}
export type MadeSessions = ReturnType<typeof createMadeSessions>
