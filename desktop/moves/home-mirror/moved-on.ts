import { isServerKey } from '../../places/places-together/listed-bots.ts'
import { readCloudBots } from '../bot-moves/cloud-bots.ts'
import { copyAt, freeCopy } from '../bot-moves/shared-bot.ts'
import type { HomeMirrorNeeds, MirroredCloud } from './needs.ts'

const isServer = (id: string) => id.startsWith('place-') && isServerKey(id.slice('place-'.length))

/**
 * Another computer that shares these bots may have taken some of them into a team or to a server of the person's. They
 * leave this computer, too: here they would do all that they do there. Once one is back, it is here again as well.
 * Answers whether any came back.
 */
export async function followOthers(
  { session, local, state, inTeam, moving }: HomeMirrorNeeds,
  { origin }: Pick<MirroredCloud, 'origin'>,
): Promise<boolean> {
  // What this computer moves itself comes to My Cloud last.
  const before = moving()
  const { body } = await (await session()).call('GET', '/api/bots?messages=0')
  let cameBack = false
  for (const { id, name, hidden, movedTo } of readCloudBots(body)) {
    if (before.has(id) || moving().has(id)) continue
    const { team, state: stands } = movedTo ?? {}
    if (team && stands === 'moved' && (inTeam(team.id) || isServer(team.id))) {
      await copyAt(local, { bot: { id, name }, team }).leaveLine()
      if (isServer(team.id)) state.setAway(origin, id, true)
    } else if (!movedTo && !hidden && state.isAway(origin, id)) {
      const line = Object(Object((await local.call('GET', `/api/bot-moves/${id}`)).body).movedTo)
      if (line.state === 'moved' && isServer(line.team.id)) {
        await freeCopy(local, { id, name }, line.team)
        cameBack = true
      }
      state.setAway(origin, id, false)
    }
  }
  return cameBack
}
