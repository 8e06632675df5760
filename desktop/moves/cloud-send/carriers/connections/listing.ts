import * as v from 'valibot'
import { listOf } from '../../../../cloud/clouds/forms.ts'
import { cleaner, lenient } from '../../../../ground/forms.ts'

export const CONNECTIONS_ROUTE = '/api/cloud-connections'

const LABEL_MAX = 120
const ID = /^(?:mcp:[a-z][a-z0-9_-]{0,31}|key:\w{1,40}|composio|email)$/
const INSTALLATION = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/

const onlyTrue = lenient(v.literal(true))
const launcher = v.pipe(v.string(), v.regex(/^[a-z0-9._+-]{1,40}$/))
const engine = v.pipe(v.string(), v.regex(/^[\w.:-]{1,128}$/))
const label = v.pipe(
  v.string(),
  v.trim(),
  v.nonEmpty(),
  v.transform((text) => text.slice(0, LABEL_MAX)),
)
/** Each of them once. */
const distinct = (entry: v.GenericSchema<unknown, string>, most: number) =>
  v.pipe(
    listOf(entry, Number.POSITIVE_INFINITY),
    v.transform((entries) => [...new Set(entries)].slice(0, most)),
  )

const connection = v.pipe(
  v.object({
    id: v.pipe(v.string(), v.regex(ID)),
    kind: v.picklist(['key', 'mcp', 'email', 'composio']),
    label,
    /** It needs this computer: its program, its files or its address are here. */
    runsHere: onlyTrue,
    /** The command that starts it. */
    launcher: lenient(launcher),
    /** The engines that a key runs. */
    for: lenient(distinct(engine, 20)),
    /** It has a sign-in that refreshes itself. */
    signIn: onlyTrue,
    /** Connected apps go through the app's own service, or through a project of the person's. */
    mode: lenient(v.picklist(['managed', 'own'])),
    /** Places with the same one share their connected apps. */
    account: lenient(v.pipe(v.string(), v.maxLength(LABEL_MAX))),
    installationId: lenient(v.pipe(v.string(), v.regex(INSTALLATION))),
  }),
  v.check(({ id, kind }) => id.split(':')[0] === kind),
)
/** An app or a key, as its server lists it: without any of its secrets. */
export type Connection = v.InferOutput<typeof connection>

const listing = v.object({
  computer: v.object({ environmentId: v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/)), label }),
  connections: listOf(connection, 200),
  engines: v.fallback(distinct(engine, 200), []),
  commands: v.fallback(distinct(launcher, 40), []),
  /** A server of the person's own that has no service for connected apps. */
  managedApps: lenient(v.literal(false)),
  /** It reads `vault:` and an id, in an MCP server's settings, as a saved secret. */
  vaultKeys: onlyTrue,
})
/** A server's apps and keys, and what it can run. */
export type ConnectionList = v.InferOutput<typeof listing>
export const parseConnections = cleaner(listing)
