import { operation } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'
import { LENDS_THERE, moveThere } from '../shared/move-there.js'

/** Offers to bring the person's bots together, while some live here and others on a server of theirs. */
export function togetherLine({ environments, twoPlaces }) {
  const element = h('div', { class: 'live', role: 'status' })
  const read = () => twoPlaces.state().then(show, () => {})
  const show = ({ suggest }) => element.replaceChildren(...(suggest ? offer(suggest) : []))
  const offer = (place) => [
    h('p', {}, 'You have bots here and on ', own(place.name), '. They work best in one place.'),
    operation('Move these there…', () => {
      element.replaceChildren(...surely(place))
      element.querySelector('form:last-child button').focus()
    }),
    operation('Leave them apart', () => twoPlaces.dismiss(place.key).then(show)),
  ]
  /** Nothing calls them back once they are there. */
  const surely = ({ key, name }) => [
    h('p', {}, 'All bots on this computer move to ', own(name), ' for good.'),
    h('p', {}, LENDS_THERE),
    operation('Move all of them', async () => {
      const { environments: saved } = await environments.state()
      const server = saved.find(({ origin }) => key === `server:${origin}`)
      show(await moveThere(environments, server?.id, () => twoPlaces.accept(key)))
    }),
    operation('Not now', read),
  ]
  twoPlaces.onChanged(read)
  read()
  return element
}
