import { readCloudBots } from '../bot-moves/cloud-bots.ts'
import { sharedCopy } from '../bot-moves/shared-bot.ts'
import type { HomeMirrorNeeds } from './needs.ts'

/**
 * Another computer may have taken bots from My Cloud into a team, from where none comes back. They leave this computer,
 * too: here they would do all that they do there.
 */
export async function followIntoTeams({ session, local, inTeam }: HomeMirrorNeeds) {
  const { body } = await (await session()).call('GET', '/api/bots?messages=0')
  for (const { id, name, movedTo } of readCloudBots(body)) {
    const { team, state } = movedTo ?? {}
    if (!team || state !== 'moved' || !inTeam(team.id)) continue
    const shared = async () => ({ isSharing: () => true, async catchUp() {} })
    const copy = sharedCopy({ bot: { id, name }, team }, async () => local, shared)
    await copy.leaveLine()
  }
}
