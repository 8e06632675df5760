import * as v from 'valibot'
import { Answer, type Asked, type Rows, refused, row, sentBytes } from '../../http.ts'
import type { Organization } from '../organization.ts'

const beginForm = v.object({
  sizeBytes: v.number(),
  sha256: v.string(),
  appVersion: v.string(),
  unlockKey: v.pipe(v.string(), v.minLength(43)),
})
const partsForm = v.object({ parts: v.array(v.object({ partNumber: v.number(), etag: v.string() })) })

/** What people's computers bring to the organization's storage, and fetch from there. */
export const rows: Rows<Organization> = ({ backups, devices }) => {
  type One = NonNullable<ReturnType<typeof backups.get>>
  const record = ({ unlockKey: _, email: __, device, ...backup }: One) => ({
    ...backup,
    deviceName: devices.get(device).name,
    passwordRequired: false,
  })
  /** Answers for one that is theirs. */
  const one =
    <Body>(answer: (backup: One, body: Body, path: Asked['path']) => unknown) =>
    ({ path, caller, body }: Pick<Asked, 'path' | 'caller'> & { readonly body: Body }) => {
      const backup = backups.get(path.id, devices.get(caller.id))
      return backup ? answer(backup, body, path) : refused(404, 'not_found')
    }
  const at = '/api/desktop/backups'

  return [
    row({
      at: `GET ${at}`,
      who: ['device'],
      answer: ({ caller }) => ({ backups: backups.of(devices.get(caller.id)).map(record) }),
    }),
    row({
      at: `POST ${at}`,
      who: ['device'],
      body: beginForm,
      answer({ caller, body }) {
        const { backup, ...plan } = backups.begin(devices.get(caller.id), body)
        return { ...record(backup), ...plan }
      },
    }),
    row({
      at: `POST ${at}/:id/parts/:part`,
      who: ['device'],
      answer: one((backup, _, { part }) => backups.part(backup, Number(part))),
    }),
    row({
      at: `POST ${at}/:id/complete`,
      who: ['device'],
      body: partsForm,
      answer: one(async (backup, { parts }: v.InferOutput<typeof partsForm>) => {
        const done = await backups.complete(backup, parts)
        return done ? record(done) : refused(409, 'parts_differ')
      }),
    }),
    row({ at: `POST ${at}/:id/abort`, who: ['device'], answer: one(backups.remove) }),
    row({ at: `DELETE ${at}/:id`, who: ['device'], answer: one(backups.remove) }),
    row({
      at: `POST ${at}/:id/download`,
      who: ['device'],
      answer: one((backup) => ({ ...record(backup), unlockKey: backup.unlockKey, ...backups.download(backup) })),
    }),

    // The storage, which has a name of its own and knows nobody: whoever has a signed address may use that.
    row({
      at: 'PUT /backups/:name',
      who: 'anybody',
      body: 'stream',
      async answer({ path: { name = '' }, query, headers, body }) {
        const size = query.get('size') ?? ''
        if (!backups.storage.allows('PUT', name, query)) return refused(403, 'denied')
        if (headers['content-length'] !== size) return refused(411, 'length_required')
        const etag = await backups.storage.put(name, body, Number(size))
        return etag ? new Answer({ headers: { etag } }) : refused(400, 'incomplete')
      },
    }),
    row({
      at: 'GET /backups/:name',
      who: 'anybody',
      answer({ path: { name = '' }, query }) {
        const found = backups.storage.allows('GET', name, query) ? backups.storage.get(name) : undefined
        if (!found) return refused(403, 'denied')
        return sentBytes(found.bytes, 'application/octet-stream', { 'content-length': String(found.size) })
      },
    }),
  ]
}
