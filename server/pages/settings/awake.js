import { fact, group, live, looked, TRY_LATER, toggle } from '../shared/controls.js'
import { clock } from '../shared/figures.js'

const ROUTINES = {
  running: () => 'Awake: a routine runs',
  due: ({ at }) => (at ? `Awake for a routine at ${clock(at)}` : 'Awake: a routine is due'),
  battery: () => 'On battery: it may fall asleep',
  off: () => 'It may fall asleep',
}
/** How a new version of the app comes with nobody there. */
const UPDATES = {
  'by-itself': 'They install themselves',
  restart: 'They wait until you start the app again',
  package: 'They wait until you install them',
}
const HOME = {
  holding: 'Stays awake',
  battery: 'On battery: it may fall asleep',
  off: 'Off',
}

/** What keeps this computer from falling asleep. */
export default ({ fwb: { routines, alwaysOnHome } }) => [
  group(
    undefined,
    undefined,
    ...switched('Stay awake for routines', {
      about: 'Asleep, this computer runs none of them. Its screen may go dark.',
      state: routines.wakeState,
      isOn: ({ keepAwake }) => keepAwake,
      set: routines.keepAwake,
      inWords: (state) => ROUTINES[state.reason]?.(state) ?? 'No routine is due soon',
    }),
  ),
  group(
    'A computer for your bots',
    'For one that you can spare: your bots live on it all day.',
    ...switched('Always on', {
      about: 'Marlzelk starts with this computer, keeps it awake while it is plugged in, and runs on without a window.',
      state: alwaysOnHome.state,
      isOn: ({ on }) => on,
      set: alwaysOnHome.set,
      inWords: ({ awake, on, openAtLogin }) =>
        on && !openAtLogin ? `${HOME[awake]}, but Marlzelk doesn’t start with it` : HOME[awake],
      more: ({ on, updates }) => on && UPDATES[updates] && ['New versions of Marlzelk', UPDATES[updates]],
    }),
  ),
]

/** A switch, and below it what it does now: plugged in or not, that changes by itself. */
function switched(name, { about, state, isOn, set, inWords, more = () => {} }) {
  const source = looked(state, () => now)
  const facts = (current) => [['Now', inWords(current)], more(current)].filter(Boolean)
  const now = live(source, facts, (rows) => rows.map(([title, words]) => fact(title, words)))
  async function change(on) {
    const changed = await set(on)
    source.tell(changed)
    // It couldn't be saved.
    if (isOn(changed) !== on) throw new Error(TRY_LATER)
    return on
  }
  return [toggle(name, { about, read: async () => isOn(await state()), change }), now]
}
