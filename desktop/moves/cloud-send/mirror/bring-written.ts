import type { NativeText } from '../../../ground/words/native-text.ts'
import type { OwnerSession } from '../../cloud-sessions/owner-session.ts'
import { FILES_ROUTE, readFiles } from '../bot-file.ts'
import { sendMemoryOf } from '../memory.ts'
import { createPass, FILES_STEP } from '../one-pass.ts'
import { emptyResult, type SendFailure } from '../outcome.ts'
import type { Carriers, Pass } from '../pass.ts'
import type { SendRecord } from '../send-record.ts'
import { createSource, withQuery } from '../source.ts'

/**
 * Brings here what a bot wrote on the Cloud: what it remembers, and the files that it made or changed there. Answers what
 * didn't come.
 */
export async function bringWritten({
  bot,
  from,
  into,
  here,
  there,
  wentThere,
  record,
  carriers,
  t,
}: {
  readonly bot: string
  readonly from: OwnerSession
  /** This computer, which takes it as any place takes a send. */
  readonly into: OwnerSession
  readonly here: Pass['here']
  readonly there: Pass['here']
  /** The file that went there from here under this name, by its SHA-256. */
  readonly wentThere: (path: string) => string | undefined
  /** Of the way here. */
  readonly record: SendRecord
  readonly carriers: Carriers
  readonly t: NativeText
}): Promise<readonly SendFailure[]> {
  const source = createSource({
    ask: (route, { method, timeoutMs }) => from.fetch(route, { method, ...(timeoutMs && { timeoutMs }) }),
    secret: () => Promise.reject(new Error('Keys stay where they are.')),
  })
  const result = emptyResult(true)
  const { pass, step } = createPass({
    ...{ session: into, record, result, t, move: true, ownMove: true, final: false, files: true },
    source: {
      ...source,
      async json(route, options) {
        const said = await source.json(route, options)
        if (!route.startsWith(FILES_ROUTE)) return said
        // This computer may have changed or deleted its own since.
        const files = readFiles(said).files.filter(({ path, sha256 }) => wentThere(path) !== sha256)
        // What lies here as it went there may be replaced.
        for (const { path } of files) record.put('files', path, record.get('files', path) ?? wentThere(path))
        return { files }
      },
    },
    carriers,
    computer: 'My Cloud',
    here: { items: there },
    there: { items: here },
    rows: [],
    progress() {},
  })
  const ofBot: Pass = {
    ...pass,
    movedBots: async () => (await pass.movedBots()).filter(({ id }) => id === bot),
    scoped: (route) => withQuery(route, 'bot', bot),
  }
  await sendMemoryOf(ofBot)
  await step(() => carriers.files(ofBot), ...FILES_STEP)
  return result.failed
}
