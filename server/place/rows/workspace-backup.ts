import { createReadStream } from 'node:fs'
import { Readable } from 'node:stream'
import * as v from 'valibot'
import { type Clock, wait } from '../../clock.ts'
import { type Rows, refused, row, sentBytes } from '../../http.ts'
import { createBackups, isReplacedNext } from '../../workspace/backup.ts'
import type { Place } from '../place.ts'
import { workAt } from '../work.ts'

const PAUSE_MS = 2_000

/** A place's whole workspace, to take along and to put in the place of another. */
export const rows: Rows<Place> = (place) => {
  const backups = createBackups({ dataDir: place.dataDir, newId: place.random.id })
  const begun = place.clock.now()
  /** Another one after every change here. */
  const state = () => `${begun}-${place.workspace.store.changes()}`

  return [
    row({
      at: 'GET /api/workspace-backup/status',
      who: ['owner'],
      answer: () => ({ busy: workAt(place) !== undefined, pendingRestore: isReplacedNext(place.dataDir) }),
    }),
    row({
      at: 'POST /api/workspace-backup/export',
      who: ['owner'],
      body: v.object({
        password: v.pipe(v.string(), v.minLength(12)),
        clientState: v.record(v.string(), v.string()),
      }),
      answer: ({ body: { password, clientState: pages } }) =>
        backups.make(password, place.workspace.store, { pages, appVersion: place.version }),
    }),
    row({
      at: 'GET /api/workspace-backup/download/:id',
      who: ['owner'],
      answer({ path: { id = '' } }) {
        const found = backups.find(id)
        if (!found) return refused(404, 'there is no such backup')
        const slowly = place.control.state().backupMs
        const bytes = slowly ? Readable.from(drip(found, slowly, place.clock)) : createReadStream(found.path)
        return sentBytes(bytes, 'application/octet-stream', { 'content-length': String(found.size) })
      },
    }),
    row({
      at: 'POST /api/workspace-backup/upload',
      who: ['owner'],
      body: 'stream',
      answer: async ({ body }) => ({ id: await backups.take(body) }),
    }),
    row({
      at: 'POST /api/workspace-backup/preview',
      who: ['owner'],
      body: v.object({ id: v.string(), password: v.string(), isHomecoming: v.optional(v.boolean()) }),
      async answer({ body: { id, password, isHomecoming } }) {
        const summary = await backups.open(id, password, { isHomecoming })
        return summary ? { id, summary } : refused(400, 'this backup can’t be opened with this password')
      },
    }),
    row({ at: 'GET /api/workspace-backup/state', who: ['owner'], answer: () => ({ state: state() }) }),
    row({
      at: 'POST /api/workspace-backup/restore',
      who: ['owner'],
      /** With the state that somebody has kept, it replaces no later one. */
      body: v.object({ id: v.string(), confirmation: v.literal('REPLACE'), state: v.optional(v.string()) }),
      answer({ body: { id, state: kept } }) {
        const holds = workAt(place)
        if (holds) return refused(409, 'a bot is at work', holds)
        if (kept !== undefined && kept !== state()) return refused(409, 'something has changed here since')
        const clientState = backups.restore(id)
        if (!clientState) return refused(404, 'there is no such backup')
        place.rest()
        return { restoreId: id, clientState }
      },
    }),
  ]
}

/** A few bytes at a time. */
async function* drip({ path, size }: { readonly path: string; readonly size: number }, ms: number, clock: Clock) {
  const parts = Math.ceil(ms / PAUSE_MS)
  for await (const part of createReadStream(path, { highWaterMark: Math.ceil(size / parts) })) {
    await wait(clock, ms / parts)
    yield part
  }
}
