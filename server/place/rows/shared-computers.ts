import type { IncomingHttpHeaders } from 'node:http'
import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

const uuid = v.pipe(v.string(), v.uuid())
/** Exactly what this server says that it takes: anything else is refused, as an older one would. */
const introduction = v.strictObject({
  id: uuid,
  name: v.pipe(v.string(), v.maxLength(120)),
  environmentId: uuid,
  folders: v.pipe(v.array(v.strictObject({ id: uuid, name: v.string(), write: v.boolean() })), v.maxLength(20)),
  terminal: v.boolean(),
  computer: v.boolean(),
  platform: v.optional(v.picklist(['darwin', 'win32', 'linux'])),
  commandTimeouts: v.optional(v.literal(true)),
  longCommands: v.optional(v.literal(true)),
  fileEdits: v.optional(v.literal(true)),
  mcpServers: v.optional(v.literal(true)),
  environments: v.optional(v.pipe(v.array(uuid), v.nonEmpty(), v.maxLength(8))),
  mcpCaller: v.optional(v.literal(true)),
  internet: v.optional(v.boolean()),
  chrome: v.optional(v.boolean()),
  browser: v.optional(v.boolean()),
})
const result = v.object({
  jobId: uuid,
  result: v.union([
    v.object({
      content: v.array(v.looseObject({ text: v.optional(v.string(), '') })),
      isError: v.optional(v.boolean()),
    }),
    v.object({ tools: v.array(v.looseObject({ name: v.string() })) }),
  ]),
})

const secretOf = (headers: IncomingHttpHeaders) => String(headers['x-kiv-computer-secret'] ?? '')

/** The person's computers that bots of this place may work on. */
export const rows: Rows<Place> = ({ kind, identity, lentComputers, computerAsks }) => {
  if (kind !== 'cloud' && kind !== 'server') return []
  const unknown = () => refused(403, 'this computer is not lent to this place')
  const ofComputer = (path: Readonly<Record<string, string>>, headers: IncomingHttpHeaders) =>
    lentComputers.known(path.id ?? '', secretOf(headers))

  return [
    row({
      at: 'POST /api/shared-computers/connect',
      who: ['owner'],
      body: introduction,
      answer({ body, headers }) {
        if (body.environmentId !== identity()) return refused(409, 'another server is meant')
        if (!/^[\da-f]{64}$/.test(secretOf(headers))) return refused(400, 'a computer needs a secret of its own')
        if (!lentComputers.connect(body, secretOf(headers))) return unknown()
        computerAsks.lent()
        return { ok: true }
      },
    }),
    row({
      at: 'POST /api/shared-computers/:id/poll',
      who: ['owner'],
      async answer({ path, headers, gone }) {
        const computer = ofComputer(path, headers)
        return computer ? { job: (await lentComputers.next(computer, gone)) ?? null } : unknown()
      },
    }),
    row({
      at: 'POST /api/shared-computers/:id/lease',
      who: ['owner'],
      body: v.object({ jobId: uuid }),
      answer({ path, headers, body: { jobId } }) {
        const computer = ofComputer(path, headers)
        return computer ? { active: lentComputers.goesOn(computer, jobId) } : unknown()
      },
    }),
    row({
      at: 'POST /api/shared-computers/:id/result',
      who: ['owner'],
      body: result,
      answer({ path, headers, body: { jobId, result } }) {
        const computer = ofComputer(path, headers)
        if (!computer) return unknown()
        const said = 'tools' in result ? result.tools.map(({ name }) => name) : result.content.map(({ text }) => text)
        lentComputers.finish(computer, jobId, said.join('\n'))
        return { ok: true }
      },
    }),
    row({
      at: 'POST /api/shared-computers/:id/disconnect',
      who: ['owner'],
      body: v.object({ paused: v.optional(v.literal(true)) }),
      answer({ path, headers }) {
        const computer = ofComputer(path, headers)
        if (computer) lentComputers.drop(computer)
        return { ok: true }
      },
    }),
  ]
}
