import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import { type Connection, digestOf } from '../../workspace/connections.ts'
import type { Place } from '../place.ts'
import { fingerprints, readShareCode } from '../private-answers.ts'

/** The commands by which MCP servers can be started here. */
const COMMANDS = ['npx', 'uvx']
const definition = v.looseObject({ vaultKeys: v.optional(v.array(v.string())) })
const name = v.pipe(v.string(), v.regex(/^[a-z][a-z0-9_-]{0,31}$/))
const noServer = () => refused(404, 'there is no such MCP server')

/** Apps and keys, without their secrets, and how another place hands over its own. */
export const rows: Rows<Place> = (place) => {
  const { kind, name: label, identity, connectedApps, workspace } = place
  const { connections } = workspace

  const listed = ({ id, label, server, signIn, account, project }: Connection) => {
    const kind = id.split(':')[0]
    const { command, url } = server ?? {}
    return {
      id,
      kind,
      label,
      ...(kind === 'key' && { for: [id.slice('key:'.length)] }),
      ...(kind === 'mcp' && {
        runsHere: /^(\/|https?:\/\/(localhost|127\.))/.test(String(command ?? url)),
        launcher: command,
        signIn: signIn !== undefined,
      }),
      ...(kind === 'composio' && { mode: project ? 'own' : 'managed', account, installationId: installation() }),
    }
  }
  const installation = () => digestOf(identity()).replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*$/, '$1-$2-$3-$4-$5')

  return [
    row({
      at: 'GET /api/cloud-connections',
      who: ['owner'],
      answer() {
        const own = connections.all()
        // Every Cloud can have connected apps, also when it has none yet.
        const all = kind === 'cloud' && !connections.get('composio') ? [...own, { id: 'composio', label: 'Apps' }] : own
        return {
          computer: { environmentId: identity(), label },
          connections: all.map(listed),
          engines: ['built-in', ...own.flatMap(({ id, config }) => (config ? id.slice('key:'.length) : []))],
          commands: COMMANDS,
          vaultKeys: true,
        }
      },
    }),
    row({
      at: 'GET /api/connectors/connected',
      who: ['owner'],
      answer: () => ({
        services: Object.fromEntries(
          (connections.get('composio')?.apps ?? []).map((app) => [app, { connected: true }]),
        ),
      }),
    }),
    row({
      at: 'GET /api/connected-apps',
      who: ['owner'],
      answer: () => ({ runsOn: connectedApps?.runsOn() }),
    }),
    row({
      at: 'PUT /api/cloud-connections/held-keys',
      who: ['owner'],
      body: v.object({ for: v.array(v.string()) }),
      answer: () => ({ held: false }),
    }),
    row({
      at: 'POST /api/mcp/servers',
      who: ['owner'],
      body: v.looseObject({ ...definition.entries, name }),
      answer({ body: { name, vaultKeys, ...server } }) {
        if (connections.get(`mcp:${name}`)) return refused(409, 'there is an MCP server of this name')
        connections.put({
          id: `mcp:${name}`,
          label: name,
          server: { ...server, enabled: false },
          ...(vaultKeys && { vaultKeys }),
        })
        return { ok: true }
      },
    }),
    row({
      at: 'PUT /api/mcp/servers/:name',
      who: ['owner'],
      body: definition,
      answer: ({ path, body: { vaultKeys, ...server } }) =>
        connections.change(`mcp:${path.name}`, { server, ...(vaultKeys && { vaultKeys }) }) ? { ok: true } : noServer(),
    }),
    row({
      at: 'PATCH /api/mcp/servers/:name',
      who: ['owner'],
      body: v.object({ enabled: v.boolean() }),
      answer({ path, body }) {
        const known = connections.get(`mcp:${path.name}`)
        if (!known) return noServer()
        connections.change(known.id, { server: { ...known.server, ...body } })
        return { ok: true }
      },
    }),
    row({
      at: 'PUT /api/cloud-connections/mcp/:name/sign-in',
      who: ['owner'],
      body: v.looseObject({}),
      answer({ path, query, body }) {
        const known = connections.get(`mcp:${path.name}`)
        if (!known) return noServer()
        const mine = known.signIn === undefined ? undefined : digestOf(known.signIn)
        // Whoever hands over the same copy again may not have heard that it was taken.
        const takes = mine === undefined || mine === query.get('replaces') || mine === digestOf(body)
        if (takes) connections.change(known.id, { signIn: body })
        return takes ? { adopted: true } : { kept: true }
      },
    }),
    row({
      at: 'PUT /api/cloud-connections/email',
      who: ['owner'],
      body: v.object({ accounts: v.array(v.unknown()) }),
      answer({ body: { accounts } }) {
        connections.put({ id: 'email', label: 'Email', mailboxes: accounts })
        return { ok: true }
      },
    }),
    row({
      at: 'POST /api/cloud-connections/connected-apps',
      who: ['owner'],
      body: v.object({
        share: v.optional(v.string()),
        apiKey: v.optional(v.string()),
        userId: v.optional(v.string()),
        apps: v.array(v.string()),
      }),
      answer({ body: { share, apiKey, userId, apps } }) {
        const own = connections.get('composio')
        if (own?.apps?.length) return { shared: false, missing: apps.filter((app) => !own.apps?.includes(app)) }
        const shared = share === undefined ? undefined : readShareCode(share)
        if (shared && shared.installation !== installation()) return refused(403, 'this code is for another server')
        const project = apiKey && userId ? { apiKey, userId } : undefined
        const account = shared?.account ?? userId ?? ''
        connections.put({ id: 'composio', label: 'Apps', account, apps, ...(project && { project }) })
        return { shared: true }
      },
    }),
    row({
      at: 'POST /api/cloud-send/verify-secrets',
      who: ['owner'],
      body: v.object({ nonce: v.pipe(v.string(), v.minLength(43)) }),
      answer: ({ body: { nonce } }) => ({ secrets: fingerprints(place, nonce), vault: 1 }),
    }),
  ]
}
