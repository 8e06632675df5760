import { group, live, operation } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { ask } from '../shared/server.js'
import { botsHome } from './bots-home.js'

const WORDS = { moving: 'is moving to', failed: 'stays here for now. It tries again to move to', done: 'lives in' }
const inWords = (line) => (line ? `${line.bot.name} ${WORDS[line.phase]} ${line.team.name}.` : 'No bot is on its way.')

/** My Cloud's page sends its bots into teams; a team's page asks for them. */
export default async ({ fwb }) => {
  const { cloudSendPage: moves } = fwb
  const [{ teams }, { team, bots }] = await Promise.all([moves.teams(), moves.teamBring()])
  const names = (all) => Object.fromEntries(all.map(({ id, name }) => [id, name]))

  if (team) {
    const may = bots.filter(({ stays }) => !stays)
    return [
      group(
        `Bring a bot into ${team.name}`,
        may.length ? 'From My Cloud. The app asks you before it goes.' : 'My Cloud has no bot that could come.',
        may.length > 0 &&
          operation('Bring in', ({ bot }) => moves.teamBringMove(bot).then(({ move }) => inWords(move)), {
            bot: { label: 'Bot', options: names(may) },
          }),
        operation('How it stands', () => moves.teamBringStatus().then(inWords)),
      ),
    ]
  }

  const mine = (await ask('GET /api/bots')).bots.filter(({ hidden, movedTo }) => !hidden && !movedTo)
  const home = await botsHome(moves)
  if (!teams.length)
    return [home, group('Move a bot into a team', 'My Cloud’s own page offers this to whoever is in a team.')]
  return [
    home,
    group(
      'Move a bot into a team',
      'It can’t be moved back.',
      operation(
        'Move',
        async ({ bot, team }) => {
          const { view, refused } = await moves.moveToTeamCoded(bot, team, names(mine)[bot])
          if (refused) throw new Error(refused.message)
          return inWords(view)
        },
        {
          bot: { label: 'Bot', options: names(mine) },
          team: { label: 'Team', options: names(teams) },
        },
      ),
      live(
        { state: moves.notice, onState: moves.onNotice },
        ({ teamMove }) => teamMove,
        (line) => [
          line && h('p', {}, inWords(line)),
          line?.phase === 'failed' && operation('Try again', () => moves.teamRetry().then(inWords)),
        ],
      ),
    ),
    group(
      'Open a team',
      undefined,
      operation('Open', ({ team }) => moves.openTeam(team), { team: { label: 'Team', options: names(teams) } }),
    ),
  ]
}
