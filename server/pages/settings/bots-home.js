import { ONCE_QUIET } from '../chat/move-line.js'
import { toldApart } from '../chat/told-apart.js'
import { action, entry, fact, group, live, toggle } from '../shared/controls.js'
import { own } from '../shared/elements.js'
import { LENDS_THERE, moveThere } from '../shared/move-there.js'
import { go } from '../shared/route.js'
import { ask } from '../shared/server.js'

/** No page knows whether several accounts are signed in. */
const ALL_GO = 'They go as soon as they can. While a second account is signed in on this computer, they stay.'
const ON_THE_WAY = ['copy', 'wait', 'finishing']
const WITH_ACCOUNT = 'They can come home once the account that they moved with is in use, and the service answers.'
const ABOUT = 'In a Cloud they go on working while this computer is off.'

/** Where this computer's bots live, and the way to My Cloud and back. */
export async function botsHome({ app, cloudAccount, cloudSendPage: moves }) {
  const { shown, on, moved, place } = await moves.keepHere()
  if (place) return onServer(place)
  // Those that another place's page lists live there.
  const theyAre = app.ownPage ? 'Your bots' : 'The bots of this computer'
  // Nobody is signed in, or somebody else.
  if (!shown && moved) return group(undefined, ABOUT, fact(theyAre, 'In My Cloud', WITH_ACCOUNT))
  if (!shown) {
    const mayLeave = app.ownPage && (await cloudAccount.state()).status === 'signed-out'
    const signIn = action('Move them to a Cloud', 'Sign in', () => go('/settings/account'))
    return group(undefined, ABOUT, fact(theyAre, 'On this computer'), mayLeave && signIn)
  }

  async function read() {
    const [{ moved, on }, { move }] = await Promise.all([moves.keepHere(), moves.notice()])
    if (move?.phase === 'keeping' || (moved && on)) return { are: 'coming' }
    if (moved) return { are: 'away' }
    if (ON_THE_WAY.includes(move?.phase)) return { are: 'leaving', on }
    // Those that another account's My Cloud has, too, go nowhere by themselves. Only this computer's page hears of that.
    const { available } = app.ownPage ? await moves.botMoveState() : { available: true }
    // While another workspace is open here, nobody can list them. The switch works all the same.
    const nobody = { bots: [] }
    const { bots } = available ? await moves.botChoices().catch(() => nobody) : nobody
    // Another place's page has only that place's own.
    const all = app.ownPage && bots.length > 0 ? (await ask('GET /api/bots?messages=1')).bots : []
    const called = toldApart(all)
    // The only one there is goes with "all of them".
    const may = !app.ownPage || all.filter(({ hidden }) => !hidden).length > 1 ? bots : []
    return { are: 'here', bots: may.map(({ id, name }) => [id, { label: called[id] ?? name, type: 'checkbox' }]) }
  }
  let hear = () => {}
  /** Only this computer's page has a card that says how those are getting on. */
  let areChosen = false
  const now = {
    state: read,
    onState(run) {
      hear = () => read().then(run, () => {})
      return moves.onNotice(hear)
    },
  }
  const states = {
    coming: () => [
      fact('Your bots', 'On their way home', `They come ${ONCE_QUIET}. The app then closes and opens again with them.`),
    ],
    away: () => [fact('Your bots', 'In My Cloud', 'They come home once you keep them on this computer.')],
    leaving: ({ on }) => [
      // On the way to a server of the person's own, the switch is on: it is about My Cloud.
      fact(theyAre, 'On their way', on ? undefined : 'They stay if you keep them on this computer.'),
    ],
    here: ({ bots }) => [
      fact(theyAre, 'On this computer', areChosen && 'Those that you chose go to My Cloud.'),
      action('Move all of them to My Cloud', 'Move', () => moves.moveEverything().then(() => ALL_GO)),
      bots.length > 0 &&
        entry(
          'Move only some of them',
          'Move these',
          async (chosen) => {
            await moves.moveBots(Object.keys(chosen))
            areChosen = !app.ownPage
            return 'They are on their way.'
          },
          Object.fromEntries(bots),
        ),
    ],
  }
  return group(
    undefined,
    ABOUT,
    toggle('Keep them on this computer', {
      about: 'My Cloud has a copy of them then, which works while the app is closed.',
      read: () => on,
      async change(wish) {
        const state = await moves.setKeepHere(wish)
        hear()
        return state.on
      },
      // The card below the sections keeps them, too.
      onState: (run) => moves.onNotice(() => moves.keepHere().then(({ on }) => run(on))),
    }),
    live(
      now,
      (state) => state,
      (state) => states[state.are](state),
    ),
  )
}

/** No bot comes home from there with what it did since. */
const onServer = (name) =>
  group(
    undefined,
    undefined,
    fact('Your bots', own(name), 'They live and work there.'),
    action('Have them here again, as they were when they left', 'Your places', () => go('/settings/workspaces'), {
      about: 'Forget that server there. What they did on it stays on it.',
    }),
  )

/** Servers of the person's own that could be their bots' home. */
export async function ownHomes({ confirm, environments, workspaces }) {
  const [{ environments: saved }, homes] = await Promise.all([environments.state(), workspaces.homeOffers()])
  return (
    homes.length > 0 &&
    group(
      'A server of your own as their home',
      'All of them move there, and work there from then on. A single one moves from its own details, once one list shows the bots of all your places.',
      ...saved
        .filter(({ id }) => homes.includes(id))
        .map(({ id, name }) =>
          action(own(name), 'Move them there…', async () => {
            const question = `Move all your bots to ${name}? What they do there from then on can’t come back to this computer. ${LENDS_THERE}`
            if (!(await confirm(question))) return ''
            await moveThere(environments, id, () => workspaces.makeHome(id))
            return ''
          }),
        ),
    )
  )
}
