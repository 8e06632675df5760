import * as v from 'valibot'
import { itemKey } from '../../desktop/moves/cloud-send/kinds.ts'
import { type Connection, digestOf } from '../workspace/connections.ts'
import type { Place } from './place.ts'

const text = v.string()
const askForm = v.variant('kind', [
  v.object({ kind: v.literal('1password') }),
  v.object({ kind: v.literal('login'), id: text }),
  v.object({ kind: v.literal('secret'), id: text }),
  v.object({ kind: v.literal('connection'), id: text }),
  v.object({ kind: v.literal('composio-share'), for: text }),
  v.object({ kind: v.literal('connection-release'), id: text, digest: text }),
  v.object({ kind: v.literal('verify-secrets'), nonce: text }),
])
const message = v.object({ type: v.literal('marlzelk:login-handoff'), requestId: text, what: v.unknown() })

/** Tells secrets to the desktop that started this server, and to nobody else. */
export function answerPrivately(place: Place, what: unknown): Readonly<Record<string, unknown>> {
  const { logins, secrets, onePassword, connections } = place.workspace
  const ask = v.parse(askForm, what)
  if (ask.kind === '1password') return { onePassword: onePassword.get() }
  if (ask.kind === 'login') return { login: there(logins.get(ask.id)) }
  if (ask.kind === 'secret') return { secret: there(secrets.get(ask.id)) }
  if (ask.kind === 'verify-secrets') return { secrets: fingerprints(place, ask.nonce) }
  if (ask.kind === 'composio-share') {
    const { account } = there(connections.get('composio'))
    return { share: { code: shareCode(ask.for, account ?? '') } }
  }
  const connection = connections.get(ask.id)
  const digest = connection?.signIn === undefined ? undefined : digestOf(connection.signIn)
  if (ask.kind === 'connection') return { connection: secretsOf(there(connection)), digest }
  if (digest !== undefined && digest !== ask.digest) return { release: { changed: true } }
  connections.change(ask.id, { signIn: undefined })
  return { release: { released: true } }
}

/** Answers a message of the private port; nothing for one that is about something else. */
export function privateReply(place: Place, given: unknown): object | undefined {
  const asked = v.safeParse(message, given)
  if (!asked.success) return undefined
  const { requestId, what } = asked.output
  const reply = { type: 'marlzelk:login-handoff-result', requestId }
  try {
    return { ...reply, ok: true, ...answerPrivately(place, what) }
  } catch {
    return { ...reply, ok: false, error: 'This is no longer saved on this computer.' }
  }
}

function there<Thing>(thing: Thing | undefined): Thing {
  if (thing === undefined) throw new Error('not saved here')
  return thing
}

function secretsOf({ id, config, server, vaultKeys, signIn, mailboxes, project }: Connection) {
  if (config) return { config }
  if (server) return { mcp: { name: id.slice('mcp:'.length), server, signIn, keys: vaultKeys } }
  return mailboxes ? { email: mailboxes } : { composio: project }
}

/** The same secret has the same fingerprint at every place, as long as the nonce is the same. */
export function fingerprints({ workspace: { logins, secrets, onePassword, connections } }: Place, nonce: string) {
  const told = (value: unknown) => digestOf(value, nonce)
  const { token } = onePassword.get()
  return Object.fromEntries([
    ...(token ? [[itemKey.onePassword(), told(token)]] : []),
    ...logins
      .all()
      .map(({ site, username, exactHost, password, totp }) => [
        itemKey.login(String(site), String(username), exactHost ? String(site) : undefined),
        told([password, totp]),
      ]),
    ...secrets.all().map(({ id, value }) => [itemKey.secret(id), told(value)]),
    ...connections.all().map(({ id, config, server, mailboxes, account, project }) => {
      const { enabled: _, runsOn: __, ...definition } = server ?? {}
      return [id, told(config ?? (server ? definition : (mailboxes ?? project ?? account)))]
    }),
  ])
}

/** Lets one installation use an account's connected apps. */
const shareCode = (installation: string, account: string) => JSON.stringify({ installation, account })
const share = v.pipe(v.string(), v.parseJson(), v.object({ installation: text, account: text }))
export const readShareCode = (code: string) => v.parse(share, code)
