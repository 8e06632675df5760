import { toldApart } from '../chat/told-apart.js'
import { action, askAgain, entry, fact, group, live, looked } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { ask } from '../shared/server.js'
import { botsHome, ownHomes } from './bots-home.js'
import { commandsBetween, oneList } from './one-list.js'

function inWords(line) {
  if (!line) return 'No bot is on its way.'
  const { bot, team, phase, waits = '', error = '', stopped } = line
  if (phase === 'done') return `${bot.name} lives in ${team.name}.`
  if (phase === 'moving') return `${bot.name} is moving to ${team.name}. ${waits}`
  if (stopped) return `${bot.name} can’t move to ${team.name}. ${error}`
  return `${bot.name} hasn’t moved to ${team.name} yet. ${error} The app tries again by itself.`
}

/** My Cloud's page sends its bots into teams; a team's page asks for them. */
export default async ({ fwb, again }) => {
  const { cloudSendPage: moves, placesTogether } = fwb
  const [{ teams }, { team, bots }] = await Promise.all([moves.teams(), moves.teamBring()])
  if (team) return [broughtInto(team, bots, moves)]
  const here = (await ask('GET /api/bots?messages=1')).bots
  const { environments = [] } = fwb.app.ownPage ? await fwb.environments.state() : {}
  return [
    await botsHome(fwb),
    fwb.app.ownPage && (await ownHomes(fwb)),
    archived(
      here.filter(({ hidden }) => hidden),
      again,
    ),
    teams.length > 0 && intoTeam(teams, here, moves),
    // Only the installed app has that list.
    placesTogether && (await oneList(placesTogether, { servers: environments.some(({ origin }) => origin) })),
    placesTogether && fwb.app.ownPage && commandsBetween(placesTogether),
  ]
}

const names = (all) => Object.fromEntries(all.map(({ id, name }) => [id, name]))

/** They left the list, and all that they know is still there. */
const archived = (bots, again) =>
  bots.length > 0 &&
  group(
    'Archived bots',
    undefined,
    ...bots.map(({ id, name }) =>
      action(name, 'Bring back', () => ask(`PATCH /api/bots/${encodeURIComponent(id)}`, { hidden: false }).then(again)),
    ),
  )

function broughtInto(team, bots, moves) {
  let may = bots.filter(({ stays }) => !stays)
  // It has at least one, and lists none while it doesn't answer.
  const nobody = () =>
    bots.length > 0
      ? fact('My Cloud has no bot that could come')
      : fact('No bot could come now', '', 'They come from a Cloud of your own, while it answers.')
  const onTheWay = looked(
    () => moves.teamBringStatus().then(inWords),
    () => rows,
  )
  const rows = h('div', { class: 'live' })
  const draw = () =>
    rows.replaceChildren(
      may.length > 0 ? entry('', 'Bring in', bring, { bot: { label: 'Bot', options: names(may) } }) : nobody(),
    )
  async function bring({ bot }) {
    const { started } = await moves.teamBringMove(bot)
    if (!started) return ''
    may = may.filter(({ id }) => id !== bot)
    draw()
    onTheWay.tell(await onTheWay.state())
    return ''
  }
  draw()
  return group(
    `Bring a bot into ${team.name}`,
    'From My Cloud. The app asks you before it goes.',
    rows,
    live(
      onTheWay,
      (words) => words,
      (words) => [fact('Now', words)],
    ),
  )
}

/** What the person chooses is asked about first: it can't be taken back. */
function intoTeam(teams, here, moves) {
  const mine = here.filter(({ hidden, movedTo }) => !hidden && !movedTo)
  const called = toldApart(here)
  let may = mine.length > 1 ? mine.filter(({ defaultBot, chiefOfStaff }) => !defaultBot && !chiefOfStaff) : []
  const place = h('div', { class: 'live' })
  const show = (...rows) => {
    place.replaceChildren(...rows)
    return ''
  }

  const start = () =>
    may.length > 0
      ? choose()
      : fact('Nobody could go now', '', 'Your Chief of Staff and your only bot stay in My Cloud.')
  const choose = () =>
    entry(
      '',
      'Move…',
      ({ bot, team }) => {
        if (!bot) throw new Error('Choose a bot first.')
        return question(bot, team)
      },
      {
        bot: { label: 'Bot', options: { '': 'Choose…', ...Object.fromEntries(may.map(({ id }) => [id, called[id]])) } },
        team: { label: 'Team', options: names(teams) },
      },
    )
  function question(bot, team) {
    const there = names(teams)[team]
    async function move() {
      const { refused } = await moves.moveToTeamCoded(bot, team, names(mine)[bot])
      if (refused) throw new Error(refused.message)
      may = may.filter(({ id }) => id !== bot)
      // How it goes is said below the sections.
      return show(start())
    }
    const yes = [
      fact('It takes along', '', 'Its instructions, skills, files and routines, and your conversations with it.'),
      fact('It leaves in My Cloud', '', 'What it remembers, your connections, and tables that it loaded into Data.'),
      fact('Who can use it there', '', `You and the administrators of ${there}, until you share it.`),
      action(`Move ${called[bot]} to ${there}? It can’t come back.`, 'Move', move),
    ]
    return askAgain(place, yes, 'Leave it in My Cloud', () => show(choose()))
  }
  show(start())
  return group('Give a bot to a team', 'It works there from then on.', place)
}
