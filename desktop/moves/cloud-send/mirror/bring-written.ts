import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import type { NativeText } from '../../../ground/words/native-text.ts'
import { FILES_ROUTE, readFiles } from '../bot-file.ts'
import { sendMemoryOf } from '../carriers/memory.ts'
import { createPass, FILES_STEP } from '../one-pass.ts'
import { emptyResult, type SendFailure } from '../outcome.ts'
import type { Carriers, Pass, SendSource } from '../pass.ts'
import type { SendRecord } from '../send-record.ts'
import { withQuery } from '../source.ts'

/**
 * Brings what a bot wrote on one side to the other one: what it remembers, and the files that it made or changed. Answers
 * what didn't come.
 */
export async function bringWritten({
  bot,
  source,
  into,
  here,
  there,
  known,
  record,
  carriers,
  computer,
  t,
}: {
  readonly bot: string
  readonly source: SendSource
  readonly into: OwnerSession
  /** What the side holds that it comes from. */
  readonly here: Pass['here']
  readonly there: Pass['here']
  /** The file that went from this computer to the Cloud under this name, by its SHA-256: both sides had it. */
  readonly known: (path: string) => string | undefined
  /** Of this way. */
  readonly record: SendRecord
  readonly carriers: Carriers
  readonly computer: string | null
  readonly t: NativeText
}): Promise<readonly SendFailure[]> {
  const result = emptyResult(true)
  const { pass, step } = createPass({
    ...{ session: into, record, result, t, move: true, ownMove: true, final: false, files: true },
    source: {
      ...source,
      async json(route, options) {
        const said = await source.json(route, options)
        if (!route.startsWith(FILES_ROUTE)) return said
        // The other side may have changed or deleted its own since.
        const files = readFiles(said).files.filter(({ path, sha256 }) => known(path) !== sha256)
        // What still lies there as both had it may be replaced.
        for (const { path } of files) record.put('files', path, record.get('files', path) ?? known(path))
        return { files }
      },
    },
    carriers,
    computer,
    here: { items: here },
    there: { items: there },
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
