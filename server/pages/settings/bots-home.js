import { group, operation, toggle } from '../shared/controls.js'

/** No page knows whether several accounts are signed in. */
const ALL_GO = 'They go as soon as they can. While a second account is signed in on this computer, they stay.'

/** Where this computer's bots live, and the way to My Cloud and back. */
export async function botsHome(moves) {
  const [{ shown, moved }, { move }] = await Promise.all([moves.keepHere(), moves.notice()])
  const comes = move?.phase === 'keeping'
  // While another workspace is open here, nobody can list them. The switch works all the same.
  const { bots } = shown && !moved && !comes ? await moves.botChoices().catch(() => ({ bots: [] })) : { bots: [] }
  const asked = Object.fromEntries(bots.map(({ id, name }) => [id, { label: name, type: 'checkbox' }]))
  return (
    shown &&
    group(
      'Where your bots live',
      moved ? 'On My Cloud.' : comes ? 'On their way back to this computer.' : 'On this computer.',
      toggle('Keep this computer’s bots on this computer', {
        read: () => moves.keepHere().then(({ on }) => on),
        change: (on) => moves.setKeepHere(on).then((state) => state.on),
      }),
      !moved && operation('Move all to My Cloud', () => moves.moveEverything().then(() => ALL_GO)),
      bots.length > 0 &&
        operation(
          'Move these',
          (chosen) => moves.moveBots(Object.keys(chosen)).then(() => 'They are on their way.'),
          asked,
        ),
    )
  )
}
