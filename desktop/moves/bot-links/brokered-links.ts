import * as v from 'valibot'
import { cleaner, fittingEntries, lenient, type WithoutMissing, withoutMissing } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'

const yes = lenient(v.literal(true))
const link = v.pipe(
  v.object({
    /** Where that Cloud answers. */
    cloud: v.string(),
    /** Whose it was, if that was known. */
    account: lenient(v.string()),
    /** When it was made, or when its end was wanted. */
    at: v.fallback(v.optional(v.number(), 0), 0),
    /** It is over, and somebody has yet to hear of it. */
    ending: yes,
    /** The server has. */
    serverTold: yes,
  }),
  v.transform(withoutMissing),
)
export type BrokeredLink = WithoutMissing<v.InferOutput<typeof link>>
const document = cleaner(v.object({ v: v.literal(1), servers: fittingEntries(link) }))

/**
 * The links between servers and a Cloud that this app made, by the server's identity. They are written down so that each
 * can be ended at the Cloud, even when the server is out of reach and the app has been restarted.
 */
export function createBrokeredLinks({ file, log }: { file: JsonFile; log: Log }) {
  const links = new Map(Object.entries(read()?.servers ?? {}).flatMap(([id, one]) => (one ? [[id, one]] : [])))

  function read() {
    try {
      return document(file.read())
    } catch {
      return undefined // None was made yet, or nobody can tell any more.
    }
  }
  function write() {
    try {
      file.write({ v: 1, servers: Object.fromEntries(links) })
    } catch (error) {
      log(`bot link: what was asked of servers was not written down (${reasonOf(error)})`)
    }
  }

  return {
    all: () => [...links],
    get: (id: string) => links.get(id),
    put(id: string, link: BrokeredLink) {
      links.set(id, link)
      write()
    },
    remove(id: string) {
      if (links.delete(id)) write()
    },
  }
}
