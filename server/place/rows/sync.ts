import { createReadStream } from 'node:fs'
import * as v from 'valibot'
import { cloudReserveBytes, validWirePath } from '../../../desktop/files-sync/rules.ts'
import { Answer, answered, type Rows, refused, row, sentBytes } from '../../http.ts'
import type { SharedFolder } from '../../workspace/shared-folders.ts'
import type { Place } from '../place.ts'

const text = v.string()
const wirePath = v.custom<string>(validWirePath)
const sha256 = v.pipe(text, v.regex(/^[0-9a-f]{64}$/))
const repo = v.pipe(text, v.regex(/^[\w.-]+\/[\w.-]+$/))
const registration = v.object({
  ...{ computerId: text, computerName: text, pcPath: text, name: text },
  lent: v.optional(v.literal(true)),
  git: v.optional(v.object({ repo })),
})
const lentFolder = v.object({ id: text, name: text, write: v.boolean(), syncId: v.nullable(text) })
const report = v.object({ computerId: text, folders: v.pipe(v.array(lentFolder), v.maxLength(20)) })
const upload = v.object({ path: wirePath, size: v.number(), sha256, baseSha256: v.nullable(sha256) })
const ops = v.array(v.object({ op: v.literal('delete'), path: wirePath, baseSha256: sha256 }))
const MOST_WAIT_MS = 60_000

/** Files between a Cloud and its person's computers. */
export const rows: Rows<Place> = ({ kind, control, sharedFolders: shared }) => {
  if (kind !== 'cloud') return []
  const gone = () => refused(410, 'this folder is gone')
  const disk = () => {
    const { freeBytes, volumeBytes = 2 * freeBytes } = control.state().disk
    return { freeBytes, totalBytes: volumeBytes }
  }

  const listed = (folder: SharedFolder) => ({
    ...folder,
    kind: 'pc',
    staged: shared.lent.staged(folder.id).length,
    ...(shared.lent.isCloning(folder.id) && { cloning: true }),
  })

  return [
    row({
      at: 'GET /api/sync',
      who: ['owner'],
      async answer() {
        const files = await Array.fromAsync(shared.all(), ({ id }) => shared.files(id))
        const syncedBytes = files.flatMap((one) => one ?? []).reduce((sum, { size }) => sum + size, 0)
        const bots = shared.botFolders().map(({ folder: _, ...one }) => ({ ...one, kind: 'bot' }))
        const folders = [...shared.all().map(listed), ...bots]
        return { cursor: shared.cursor(), folders, disk: { ...disk(), syncedBytes }, lentCopies: true }
      },
    }),
    row({
      at: 'GET /api/sync/changes',
      who: ['owner'],
      async answer({ query, gone }) {
        const ms = Math.min(Number(query.get('waitMs')) || 0, MOST_WAIT_MS)
        const folderIds = await shared.waitFor(Number(query.get('cursor')) || 0, ms, gone)
        return { cursor: shared.cursor(), folderIds }
      },
    }),
    row({
      at: 'POST /api/sync/folders',
      who: ['owner'],
      body: registration,
      answer: ({ body: { lent: _, git, ...about } }) => ({
        folder: listed(shared.register({ ...about, repo: git?.repo })),
      }),
    }),
    row({
      at: 'DELETE /api/sync/folders/:id',
      who: ['owner'],
      answer: ({ path: { id = '' }, query }) =>
        shared.remove(id, query.get('keepCloudCopy') === '1') ? { ok: true } : refused(404, 'there is no such folder'),
    }),
    row({
      at: 'GET /api/sync/folders/:id/files',
      who: ['owner'],
      async answer({ path: { id = '' } }) {
        const files = await shared.files(id)
        return files ? { files } : gone()
      },
    }),
    row({
      at: 'POST /api/sync/lent',
      who: ['owner'],
      body: report,
      answer({ body }) {
        shared.lent.take(body)
        return { ok: true }
      },
    }),
    row({
      at: 'POST /api/sync/folders/:id/synced',
      who: ['owner'],
      answer: ({ path: { id = '' } }) => (shared.has(id) ? { ok: true } : gone()),
    }),
    row({
      at: 'GET /api/sync/folders/:id/staged',
      who: ['owner'],
      answer: ({ path: { id = '' } }) => (shared.has(id) ? { staged: shared.lent.staged(id) } : gone()),
    }),
    row({
      at: 'GET /api/sync/folders/:id/staged/:change',
      who: ['owner'],
      answer({ path: { id = '', change = '' } }) {
        const file = shared.lent.file(id, change)
        return file
          ? sentBytes(createReadStream(file), 'application/octet-stream')
          : refused(404, 'there is no such change')
      },
    }),
    row({
      at: 'POST /api/sync/folders/:id/staged/:change',
      who: ['owner'],
      body: v.object({ sha256 }),
      answer({ path: { id = '', change = '' }, body }) {
        shared.lent.done(id, change, body.sha256)
        return { ok: true }
      },
    }),
    row({
      at: 'GET /api/sync/folders/:id/file',
      who: ['owner'],
      async answer({ path: { id = '' }, query, headers }) {
        const path = query.get('path') ?? ''
        const from = Number(/^bytes=(\d+)-$/.exec(headers.range ?? '')?.[1] ?? 0)
        const found = shared.has(id) && (await shared.look(id, path))
        const bytes = found && shared.read(id, path, from)
        if (!found || !bytes) return refused(404, 'there is no such file')
        const answer = sentBytes(bytes, 'application/octet-stream', { 'x-kiv-sha256': found.sha256 })
        return new Answer({ ...answer, status: from > 0 ? 206 : 200 })
      },
    }),
    row({
      at: 'POST /api/sync/folders/:id/ops',
      who: ['owner'],
      body: v.object({ ops }),
      answer: async ({ path: { id = '' }, body }) =>
        shared.has(id) ? { results: await Array.fromAsync(body.ops, (op) => shared.delete(id, op)) } : gone(),
    }),
    row({
      at: 'POST /api/sync/folders/:id/uploads',
      who: ['owner'],
      body: upload,
      answer({ path: { id = '' }, body }) {
        if (!shared.has(id)) return gone()
        const { freeBytes, totalBytes } = disk()
        const room = freeBytes - cloudReserveBytes(totalBytes)
        if (body.size > room || control.state().fullDisk)
          return refused(507, 'My Cloud is full', { neededBytes: body.size, freeBytes: Math.max(0, room) })
        return shared.begin({ folder: id, ...body })
      },
    }),
    row({
      at: 'PUT /api/sync/uploads/:id',
      who: ['owner'],
      body: 'bytes',
      answer({ path: { id = '' }, query, body }) {
        const came = shared.take(id, Number(query.get('offset')), body)
        if (!came) return refused(404, 'there is no such upload')
        return answered({ received: came.received }, { status: came.taken ? 200 : 409 })
      },
    }),
    row({
      at: 'POST /api/sync/uploads/:id/commit',
      who: ['owner'],
      async answer({ path: { id = '' } }) {
        const came = await shared.commit(id)
        if (!came) return refused(404, 'there is no such upload')
        if (came === 'incomplete') return refused(422, 'the file did not arrive whole')
        return came === 'stored' ? { ok: true } : refused(409, 'another version is there', came)
      },
    }),
  ]
}
