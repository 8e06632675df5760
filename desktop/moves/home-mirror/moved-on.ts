import { isServerKey } from '../../places/places-together/listed-bots.ts'
import { readCloudBots } from '../bot-moves/cloud-bots.ts'
import { copyAt, freeCopy } from '../bot-moves/shared-bot.ts'
import { failedBy } from './answers.ts'
import type { HomeMirrorNeeds, MirroredCloud } from './needs.ts'

const isServer = (id: string) => id.startsWith('place-') && isServerKey(id.slice('place-'.length))

/**
 * Another computer that shares these bots may have taken some of them into a team or to a server of the person's. They
 * leave this computer, too: here they would do all that they do there. Once one is back, it is here again as well.
 * Answers whether any came back.
 */
export async function followOthers(
  { session, local, state, inTeam, livesAt, moving }: HomeMirrorNeeds,
  { origin }: Pick<MirroredCloud, 'origin'>,
): Promise<boolean> {
  // What this computer moves itself comes to My Cloud last.
  const before = moving()
  const there = await session()
  const here = await local.call('GET', BOTS)
  // Without its word, one that came back would count as here already, and stay away for good.
  if (!here.ok) throw failedBy(here, 'This computer did not list its bots.')
  const lines = linesIn(here.body)
  let cameBack = false
  for (const { id, name, hidden, movedTo } of readCloudBots((await there.call('GET', BOTS)).body)) {
    if (before.has(id) || moving().has(id)) continue
    const bot = { id, name }
    const { team, state: stands } = movedTo ?? {}
    const line = lines.get(id)
    if (team && stands === 'moved' && (inTeam(team.id) || isServer(team.id))) {
      await copyAt(local, { bot, team }).leaveLine()
      if (isServer(team.id)) state.setAway(origin, id, true)
    } else if (movedTo || hidden) continue
    else if (line && (inTeam(line.id) || (isServer(line.id) && (await livesAt(line.id, id))))) {
      // My Cloud was put back to a day before it left.
      await copyAt(there, { bot, team: line }).leaveLine()
    } else if (state.isAway(origin, id)) {
      if (line && isServer(line.id)) {
        await freeCopy(local, bot, line)
        cameBack = true
      }
      state.setAway(origin, id, false)
    }
  }
  return cameBack
}

const BOTS = '/api/bots?messages=0'
/** Where the bots live of which only a line is left. */
const linesIn = (answer: unknown) =>
  new Map(
    readCloudBots(answer).flatMap(({ id, movedTo }) =>
      movedTo?.team && movedTo.state === 'moved' ? [[id, movedTo.team]] : [],
    ),
  )
