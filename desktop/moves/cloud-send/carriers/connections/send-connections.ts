import type { OwnerSession } from '../../../../cloud/sessions/owner-session.ts'
import { type Clock, realClock, wait } from '../../../../ground/clock.ts'
import { isRecord } from '../../../../ground/forms.ts'
import { CloudSendError, failureOf } from '../../outcome.ts'
import type { PassBefore } from '../../pass.ts'
import { carryConnectedApps } from './connected-apps.ts'
import { CONNECTIONS_ROUTE, type Connection, type ConnectionList, parseConnections } from './listing.ts'
import { carryMcpServer } from './mcp-server.ts'
import {
  type Arrival,
  type CarryConnection,
  type Moving,
  NEEDS_UPDATE,
  notTaken,
  readConnection,
  unread,
} from './moving.ts'

/** How long what follows the keys waits for the engines that they run. */
const ENGINE_WAIT_MS = 10_000
const ENGINE_LOOK_MS = 500

const carryKey: CarryConnection = async ({ source, session }, connection) => {
  const { label, for: engines = [] } = connection
  const { config } = await readConnection(source, connection)
  if (!isRecord(config)) return unread(label)
  const asked = await session.call('PUT', `${CONNECTIONS_ROUTE}/held-keys`, { for: engines }).catch(() => undefined)
  const answer = await session.call('PATCH', '/api/config', config)
  if (!answer.ok) throw notTaken(answer, `My Cloud did not take the ${label} key.`)
  return { moved: true, held: asked?.ok === true && isRecord(asked.body) && asked.body.held === true }
}

const carryMailboxes: CarryConnection = async ({ source, session, t }, connection) => {
  const email = await readConnection(source, connection).then(
    (read) => read.email,
    () => undefined,
  )
  if (!Array.isArray(email)) throw new CloudSendError('local', t('native.cloud.mailRead'))
  const answer = await session.call('PUT', `${CONNECTIONS_ROUTE}/email`, { accounts: email })
  if (answer.own && answer.status === 404) {
    throw new CloudSendError('outdated', t('native.cloud.mailOutdated'), { final: true })
  }
  if (!answer.ok) throw notTaken(answer, t('native.cloud.mailRefused'))
  return { moved: true }
}

/** Each kind in its turn: what follows the keys may need the engines that they run. */
const CARRIERS: Readonly<Record<Connection['kind'], CarryConnection>> = {
  key: carryKey,
  mcp: carryMcpServer,
  email: carryMailboxes,
  composio: carryConnectedApps,
}

/**
 * Takes this computer's apps and keys to the Cloud, before any bot goes. One that fails keeps no other from going.
 * Answers what this computer is called; nothing when its server didn't list them.
 */
export async function sendConnections(
  pass: PassBefore,
  { clock = realClock, engineWaitMs = ENGINE_WAIT_MS }: { readonly clock?: Clock; readonly engineWaitMs?: number } = {},
): Promise<string | null> {
  const { source, session, record, result, files, progress, t } = pass
  const here = parseConnections(await source.json(CONNECTIONS_ROUTE).catch(() => undefined))
  if (!here) {
    const error = 'Marlzelk on this computer did not list its apps and keys. Try again in a moment.'
    result.failed.push({ key: 'connections', kind: 'connection', label: 'Apps and keys', error })
    return null
  }
  let there = await readThere(session)
  const moving: Moving = { ...pass, computer: here.computer, there: () => there }
  // A pass without files only tops up: its copy can be old, and must not go over what the Cloud has by now.
  const going = here.connections.filter(({ id }) => files || !there.connections.some((one) => one.id === id))
  const byKind = Map.groupBy(going, ({ kind }) => kind)
  const awaited = new Set<string>()
  let done = 0
  for (const [kind, carry] of Object.entries(CARRIERS)) {
    for (const connection of byKind.get(kind as Connection['kind']) ?? []) {
      await carryOne(connection, carry)
      done += 1
      progress(done, going.length)
    }
    if (kind === 'key') await enginesRun()
  }
  return here.computer.label

  async function carryOne(connection: Connection, carry: CarryConnection) {
    const { id, label, for: runs = [] } = connection
    const arrival: Arrival = await carry(moving, connection).catch((failed) => ({ failed }))
    const { moved, elsewhere, kept, held, failed } = arrival
    if (moved || elsewhere) result.connections += 1
    if (moved || kept) noteKept(id, kept === true)
    if (held) result.notes.push({ kind: 'held', connection: label })
    else if (moved) for (const engine of runs) awaited.add(engine)
    if (elsewhere && !elsewhere.off) {
      const { needs } = elsewhere
      result.notes.push({ kind: 'stayed', connection: label, ...(needs && { needs }) })
    }
    if (failed)
      result.failed.push(failureOf({ key: id, kind: 'connection', label }, failed, t('native.home.itemDidNotMove')))
  }

  function noteKept(id: string, kept: boolean) {
    const known = record.value('keptThere')
    if (known.includes(id) !== kept) record.set('keptThere', kept ? [...known, id] : known.filter((one) => one !== id))
  }

  async function enginesRun() {
    const until = clock.now() + engineWaitMs
    const lacking = () => [...awaited].some((engine) => !there.engines.includes(engine))
    while (lacking()) {
      there = await readThere(session).catch(() => there)
      if (!lacking() || clock.now() >= until) return
      await wait(clock, ENGINE_LOOK_MS)
    }
  }
}

/** The Cloud's own apps and keys. Without them, nothing can go. */
async function readThere(session: OwnerSession): Promise<ConnectionList> {
  const silent = (facts: { readonly cause?: unknown; readonly status?: number }): never => {
    throw new CloudSendError('unreachable', 'My Cloud did not answer. Try again in a moment.', facts)
  }
  const answer = await session.call('GET', CONNECTIONS_ROUTE).catch((cause) => silent({ cause }))
  const { ok, own, status, body } = answer
  if (own && status === 404) throw new CloudSendError('outdated', NEEDS_UPDATE)
  return (ok && parseConnections(body)) || silent({ status })
}
