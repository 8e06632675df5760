import { attempt } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { openForm } from '../shared/open-form.js'
import { ask } from '../shared/server.js'
import { NAMES, placesIn } from './elsewhere.js'

/** Asks for a name and, unless the bot is to live here, for its place. Goes to the bot once it is there. */
export async function newBot({ made, here }) {
  const { value: state = {} } = here ? {} : await attempt(() => globalThis.fwb.placesTogether.state())
  const others = placesThatMake(state)
  const name = h('input', { name: 'name', required: true, maxlength: 80, autocomplete: 'off', dir: 'auto' })
  const place = h(
    'select',
    {
      name: 'place',
      onchange() {
        name.disabled = asksItself(place.value)
        name.placeholder = name.disabled ? 'You are asked there' : ''
      },
    },
    h('option', { value: '' }, NAMES[state.here]),
    others.map((other) => h('option', { value: other.key }, other.name ?? NAMES[other.key])),
  )
  const fields = [h('label', {}, 'Name', name), others.length > 0 && h('label', {}, 'Where it lives', place)]
  openForm('New bot', fields, 'Create', () => make(place.value, name.value), {
    done: (bot) => bot && made(bot, place.value),
  })
}

/** This page makes bots on the person's own servers too. To My Cloud, or to this computer, the desktop takes the window. */
const asksItself = (place) => place in NAMES

const placesThatMake = (state) =>
  placesIn(state).filter(({ key, newBot, off, state }) => !off && (asksItself(key) || (newBot && state === 'ready')))

/** Nothing for a bot that the page of its own place makes. */
async function make(place, name) {
  if (!place) return (await ask('POST /api/bots', { name })).bot
  const { placesTogether } = globalThis.fwb
  // At once, while this still counts as the person's click.
  const answer = await placesTogether.newBot(place)
  if (!answer) throw new Error('No bot can be made there now.')
  if (!answer.place) return undefined
  const { bot } = await ask(`POST /api/in-place/${place}/api/bots`, { name })
  // Listed from now on.
  await placesTogether.openInPlace(bot.id, false, place)
  return bot
}
