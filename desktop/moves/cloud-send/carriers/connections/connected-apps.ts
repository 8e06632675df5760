import { isRecord } from '../../../../ground/forms.ts'
import { CloudSendError } from '../../outcome.ts'
import type { SendSource } from '../../pass.ts'
import { CONNECTIONS_ROUTE, type Connection } from './listing.ts'
import { type CarryConnection, notTaken, readConnection, unread } from './moving.ts'

const APPS_MAX = 200
const APP = /^[a-z0-9_][a-z0-9_-]{0,80}$/

/** Has the Cloud act as the account that this computer's connected apps belong to. */
export const carryConnectedApps: CarryConnection = async ({ source, session, t, there }, here) => {
  const { connections, managedApps } = there()
  const theirs = connections.find(({ kind }) => kind === 'composio')
  if (here.account && here.account === theirs?.account) return { moved: true }

  const managed = here.mode === 'managed'
  if (managed && managedApps === false) {
    throw new CloudSendError('refused', t('native.cloud.connectedAppsStay'), { final: true })
  }
  const apps = await connectedApps(source)
  const access = managed ? await shareWith(source, theirs?.installationId) : await ownProject(source, here)
  const answer = await session.call('POST', `${CONNECTIONS_ROUTE}/connected-apps`, { ...access, apps })
  if (!answer.ok) throw notTaken(answer, "My Cloud did not take this computer's connected apps.")
  return isRecord(answer.body) && answer.body.shared === true ? { moved: true } : { kept: true }
}

async function connectedApps(source: SendSource): Promise<readonly string[]> {
  const answer = await source.json('/api/connectors/connected').catch(() => undefined)
  const services = isRecord(answer) && isRecord(answer.services) ? Object.entries(answer.services) : []
  return services
    .flatMap(([name, app]) => (APP.test(name) && isRecord(app) && app.connected === true ? name : []))
    .slice(0, APPS_MAX)
}

/** A code that lets that installation in once. */
async function shareWith(source: SendSource, installation: string | undefined) {
  if (!installation) {
    throw new CloudSendError('refused', "My Cloud's connected apps are not ready yet. Try again in a moment.")
  }
  const { share } = await source.secret({ kind: 'composio-share', for: installation })
  if (isRecord(share) && typeof share.code === 'string') return { share: share.code }
  throw new CloudSendError('local', "This computer's connected apps could not be shared.")
}

async function ownProject(source: SendSource, { id }: Connection) {
  const { composio } = await readConnection(source, { id, label: "This computer's connected apps" })
  const { apiKey, userId } = isRecord(composio) ? composio : {}
  return typeof apiKey === 'string' && typeof userId === 'string'
    ? { apiKey, userId }
    : unread("This computer's connected apps")
}
