import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { anotherComputer } from './another-computer.ts'
import { sessionHere, words } from './answers.ts'
import { bringLate } from './attachments.ts'
import { LEASE_ROUTE } from './lease.ts'
import type { HomeMirrorNeeds, MirroredCloud } from './needs.ts'
import { pullChats } from './pull-chats.ts'

const AGAIN_MS = 15 * 60_000

/**
 * What a Cloud did while this computer was away, when it has ended since: as long as the hosted service keeps it, that
 * comes here. The bots go on meanwhile, and nothing that is here changes.
 */
export function createEndedCloud({
  ended,
  everything,
  installation,
  me,
  send,
  local,
  state,
  clock,
  note,
}: Pick<HomeMirrorNeeds, 'ended' | 'everything' | 'installation' | 'me' | 'send' | 'local' | 'state' | 'clock'> & {
  readonly note: (line: string) => void
}) {
  /** When each may be asked for again. */
  const nextAt = new Map<string, number>()
  const failedChats = new Map<string, number>()
  /** The service had nothing of them. It may be wrong in that, and then names them as My Cloud again. */
  const gaveNothing = new Set<string>()

  /** Once all of it is here, this computer shares nothing with that Cloud any more. */
  return async function bringRest({
    origin,
    homecoming,
    ended: isMyCloud = false,
  }: Pick<MirroredCloud, 'origin' | 'homecoming' | 'ended'>) {
    if (!state.isOn(origin) || clock.now() < (nextAt.get(origin) ?? 0) || (gaveNothing.has(origin) && !isMyCloud))
      return
    try {
      const mine = homecoming && (await installation())
      // Nothing of it comes here, and no bot waits for that.
      if (mine && mine !== homecoming.installationId) {
        if (await leaveOff(origin, homecoming.name)) state.turnOff(origin)
        return
      }
      const session = await ended(origin)
      if (session === 'starting') return
      nextAt.set(origin, clock.now() + AGAIN_MS)
      if (typeof session === 'object') {
        if (await bring(session)) state.turnOff(origin)
      } else if (!isMyCloud) gaveNothing.add(origin)
      else if (session === 'gone') state.turnOff(origin)
    } catch (error) {
      nextAt.set(origin, clock.now() + AGAIN_MS)
      note(`what My Cloud did before it ended could not be brought yet (${words(error)})`)
    }
  }

  /** Automations of both sides go on at the computer that has that Cloud's things now. They would run twice. */
  async function leaveOff(origin: string, name: string) {
    const keys = await send.sharedWith(origin)
    const { ok } = await local.call('POST', '/api/cloud-send/automations-off', { v: 1, keys })
    if (ok && keys.length) note(`My Cloud has ended, and its automations go on at ${name}`)
    return ok
  }

  /** What was made there may be another computer's, and live on there. Nothing while nobody can tell. */
  async function isAlone(session: OwnerSession): Promise<boolean | undefined> {
    if (!everything()) return false
    const mine = await me()
    const { ok, own, status, body } = await session.call('GET', LEASE_ROUTE)
    if (own && status === 404) return false
    return mine && ok ? anotherComputer(body, mine) === null : undefined
  }

  async function bring(session: OwnerSession): Promise<boolean> {
    try {
      const alone = await isAlone(session)
      const failed = alone ? await send.bringMade(session, sessionHere(local)) : []
      const homeless = new Map<string, string>()
      const sides = { session, local, late: state.late(session.origin) }
      const pulled = state.pulled(session.origin)
      const { messages, waiting } = await pullChats({ ...sides, pulled, homeless, failed: failedChats })
      const hasAttachments = await bringLate(sides)
      note(`brought ${messages} messages from My Cloud, which has ended`)
      return alone !== undefined && waiting <= homeless.size && hasAttachments && failed.every(({ final }) => final)
    } finally {
      state.save()
      await session.close().catch(() => {})
    }
  }
}
