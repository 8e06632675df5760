import * as v from 'valibot'
import { QUESTION } from '../../../desktop/ground/server-identity.ts'
import { type Rows, row } from '../../http.ts'
import { isNamedFromNear } from '../near.ts'
import type { Place } from '../place.ts'

/** The one engine that every place has; it answers without a key. */
const BUILT_IN = {
  instanceId: 'built-in',
  displayName: 'Built-in',
  driverKind: 'builtIn',
  access: 'custom',
  snapshot: { state: 'available', authenticated: true, freeFallback: false },
}
/** All that answer here: an organization can allow its own alone. */
const engines = ({ organization }: Pick<Place, 'organization'>) => [
  ...(organization?.alone() ? [] : [BUILT_IN]),
  ...(organization?.engines() ?? []),
]
export const hasModel = (place: Pick<Place, 'organization'>, { instanceId }: { instanceId: string }) =>
  engines(place).some((engine) => engine.instanceId === instanceId)

/** What a place can do with a computer that is lent to it. */
export const LENDING = {
  sharedComputers: true,
  lendingDetails: true,
  commandTimeouts: true,
  longCommands: true,
  fileEdits: true,
  lentMcp: true,
  mcpCaller: true,
  computerAsks: true,
}

/** What only a Cloud's browsers need. */
const LINKED = { deviceLink: true, myChromeLink: true, botBrowserLink: true }

const text = v.pipe(v.string(), v.maxLength(120))
const neighbours = v.strictObject({
  v: v.literal(1),
  self: v.strictObject({ name: text, kind: text }),
  places: v.pipe(
    v.array(
      v.strictObject({
        name: text,
        kind: v.picklist(['computer', 'cloud', 'server', 'team']),
        bots: v.array(text),
        seen: v.optional(v.number()),
        away: v.optional(v.literal(true)),
      }),
    ),
    v.maxLength(20),
  ),
})

/** Who this place is, how it is, and what it can run. */
export const rows: Rows<Place> = ({
  kind,
  name,
  identity,
  prove,
  control,
  sharedWith,
  updates,
  organization,
  workspace: { chats, store },
}) => {
  const elsewhere = store.records<{ id: string }>('elsewhere')

  return [
    row({
      at: 'GET /api/health',
      who: 'anybody',
      answer: () => ({ app: 'marlzelk', pid: control.state().pid ?? process.pid, static: true }),
    }),
    row({
      at: 'GET /.well-known/marlzelk/environment',
      who: 'anybody',
      answer({ headers, from }) {
        const { [QUESTION]: question, host = '' } = headers
        const mayProve = typeof question === 'string' && isNamedFromNear(headers, from)
        return {
          environmentId: identity(),
          ...(mayProve && prove({ environmentId: identity(), host, question })),
          label: name,
          version: updates.current(),
          capabilities: {
            install: 'npx',
            ...{ move: 1, moveBack: 1, botMove: sharedWith() > 0 ? 0 : 1 },
            ...{ botLink: 3, botLinkDial: 1, botLinkInvite: 1, botLinkCommands: 1 },
            // A server of the person's own says so to them alone.
            ...(kind === 'cloud' && { ...LENDING, ...LINKED }),
          },
        }
      },
    }),
    row({ at: 'GET /api/instances', who: ['owner'], answer: () => ({ instances: engines({ organization }) }) }),
    row({
      at: 'GET /api/inbox/count',
      who: ['owner', 'member'],
      answer: () => ({ count: chats.all().filter(({ task }) => task.unread && !task.archivedAt).length }),
    }),
    row({
      at: 'PUT /api/places/elsewhere',
      who: ['owner'],
      body: neighbours,
      answer: ({ body }) => void elsewhere.put({ id: 'all', ...body }),
    }),
  ]
}
