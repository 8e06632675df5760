import { fact, group, live, toggle } from '../shared/controls.js'
import { many } from '../shared/figures.js'
import { ask } from '../shared/server.js'

const KINDS = {
  email: 'mail',
  calendario: 'calendars',
  chat: 'chats',
  navegador: 'the web',
  documentos: 'documents',
  codigo: 'code',
  reuniao: 'meetings',
  outro: 'other things',
}
const clock = new Intl.DateTimeFormat('en', { timeStyle: 'short' })
const percent = new Intl.NumberFormat('en', { style: 'percent' })
const minutes = (seconds) => `${Math.round(seconds / 6) / 10} min`

/** Whether it sees how the person uses this computer, and what it was told last. */
export function learningService({ routineObservation: { get, set, onChange } }) {
  const source = {
    state: async () => withLast(await get()),
    onState: (run) => onChange(async (state) => run(await withLast(state))),
  }
  const choice = () =>
    toggle('Let your learning service see when you work', {
      about: 'It hears of minutes and kinds of programs, never a name.',
      read: async () => (await get()).enabled,
      change: async (on) => (await set(on)).enabled,
      onState: (run) => onChange(({ enabled }) => run(enabled)),
    })
  const rows = () =>
    group(
      undefined,
      undefined,
      choice(),
      live(source, (state) => state, seen),
    )
  return live(
    { state: get, onState: onChange },
    ({ available }) => available,
    (available) => [available && rows()],
  )
}

async function withLast({ enabled, paused, pending, lastSentAt }) {
  const summary = enabled && lastSentAt && ask('GET /api/ostrevin/personal/desktop/summary')
  return { enabled, paused, pending, last: summary && (await summary.catch(() => ({}))).last }
}

function seen({ enabled, paused, pending, last }) {
  if (!enabled) return []
  return [
    paused && fact('It looks away', 'Paused', 'Your learning service wants to hear nothing for now.'),
    pending > 0 && !paused && fact('Not told yet', 'Later', 'This computer tries again within ten minutes.'),
    last ? told(last) : fact('What it saw last', 'Nothing yet', 'It hears of ten minutes at a time.'),
  ]
}

function told({ occurred_at: at, context: { desktop } }) {
  const { window_s, active_s, idle_s, app_share, switches, focus_streak_s } = desktop
  const end = Date.parse(at)
  const kinds = Object.entries(app_share).map(([kind, share]) => `${KINDS[kind]} ${percent.format(share)}`)
  const work = [...kinds, many(switches, 'change'), `at most ${minutes(focus_streak_s)} without one`].join(', ')
  const use = `${minutes(active_s)} at work, ${minutes(idle_s)} away${active_s ? `: ${work}` : ''}.`
  return fact('What it saw last', clock.formatRange(end - window_s * 1000, end), use)
}
