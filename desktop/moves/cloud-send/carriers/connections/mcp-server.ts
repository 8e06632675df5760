import * as v from 'valibot'
import { cleaner, isRecord, lenient } from '../../../../ground/forms.ts'
import { CloudSendError } from '../../outcome.ts'
import { type CarryConnection, NEEDS_UPDATE, notTaken, readConnection, unread } from './moving.ts'
import { handOverSignIn } from './sign-ins.ts'

const ROUTE = '/api/mcp/servers'

const given = v.optional(v.nullable(v.unknown()))
const readServer = cleaner(
  v.object({
    server: v.object({
      command: given,
      args: given,
      env: given,
      type: given,
      url: given,
      headers: given,
      oauth: given,
      resultBudget: given,
      enabled: given,
      /** Another computer, if it runs there. */
      runsOn: given,
    }),
    signIn: given,
    /** The saved secrets that its settings name. */
    keys: lenient(v.array(v.string())),
  }),
)

/** Defines an MCP server there, its secrets included. One that can't run there is marked with the computer where it does. */
export const carryMcpServer: CarryConnection = async (moving, connection) => {
  const { session, computer, final } = moving
  const { id, label, runsHere, launcher } = connection
  const { connections, commands, vaultKeys: readsVault } = moving.there()
  const read = await readConnection(moving.source, connection)
  const mcp = readServer(read.mcp) ?? unread(label)
  const { enabled, runsOn: itsOwn, ...fields } = mcp.server
  const vaultKeys = mcp.keys?.length ? mcp.keys : undefined
  // It would take the pointer to a secret for the secret itself.
  if (vaultKeys && !readsVault) throw new CloudSendError('outdated', NEEDS_UPDATE)

  const definition = Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined && value !== null),
  )
  const isOn = enabled === true
  const needs = launcher && !commands.includes(launcher) ? launcher : undefined
  const runsOn = isRecord(itsOwn) ? itsOwn : runsHere || needs ? computer : undefined
  const name = id.slice('mcp:'.length)
  const route = `${ROUTE}/${name}`
  const define = async () => {
    if (connections.some((one) => one.id === id)) {
      return session.call('PUT', route, { ...definition, enabled: isOn, runsOn: runsOn ?? null, vaultKeys })
    }
    const added = await session.call('POST', ROUTE, { name, ...definition, runsOn, vaultKeys })
    return added.ok && isOn ? session.call('PATCH', route, { enabled: true }) : added
  }
  const answer = await define()
  if (!answer.ok) throw notTaken(answer, `My Cloud did not take ${label}.`)
  if (runsOn) return { elsewhere: { needs: runsHere || isRecord(itsOwn) ? undefined : needs, off: !isOn } }
  if (!isRecord(mcp.signIn) || !final) return { moved: true }

  const handOver = async () =>
    handOverSignIn(moving, connection, mcp.signIn, read.digest ?? unread(`${label}'s sign-in`))
  return { moved: true, ...(await handOver().catch((failed) => ({ failed }))) }
}
