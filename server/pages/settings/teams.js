import { group, live, operation, toggle } from '../shared/controls.js'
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

  const home = await whereTheyLive(moves)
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
      live({ state: moves.notice, onState: moves.onNotice }, ({ teamMove }) => inWords(teamMove)),
      operation('Try again', () => moves.teamRetry().then(inWords)),
      operation('Close the line', () => moves.dismiss('team-move').then(({ teamMove }) => inWords(teamMove))),
    ),
    group(
      'Open a team',
      undefined,
      operation('Open', ({ team }) => moves.openTeam(team), { team: { label: 'Team', options: names(teams) } }),
    ),
  ]
}

/** This computer's bots move to My Cloud, all or some, and home again. */
async function whereTheyLive(moves) {
  const [{ shown }, { available }] = await Promise.all([
    moves.keepHere(),
    // Only this computer's own page chooses.
    moves.botMoveState().catch(() => ({})),
  ])
  if (!shown) return undefined
  const { bots } = available ? await moves.botChoices() : { bots: [] }
  return group(
    'Where your bots live',
    'In My Cloud they go on while this computer is off.',
    toggle('Keep this computer’s bots on this computer', {
      read: async () => (await moves.keepHere()).on,
      change: async (on) => (await moves.setKeepHere(on)).on,
    }),
    available && operation('Move all to My Cloud', () => moves.moveEverything().then(() => 'They are on their way.')),
    bots.length > 0 &&
      operation('Move just this one', ({ bot }) => moves.moveBots([bot]).then(() => 'It is on its way.'), {
        bot: { label: 'Bot', options: Object.fromEntries(bots.map(({ id, name }) => [id, name])) },
      }),
  )
}
