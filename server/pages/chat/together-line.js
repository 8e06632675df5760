import { operation } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'

/** Offers to bring the person's bots together, while some live here and others on a server of theirs. */
export function togetherLine({ twoPlaces }) {
  const element = h('div', { role: 'status' })
  const read = () => twoPlaces.state().then(show, () => {})
  const show = ({ suggest }) => element.replaceChildren(...(suggest ? offer(suggest) : []))
  const offer = ({ key, name }) => [
    h('p', {}, 'You have bots here and on ', own(name), '. They work best in one place.'),
    operation('Move these there', () => twoPlaces.accept(key).then(show)),
    operation('Leave them apart', () => twoPlaces.dismiss(key).then(show)),
  ]
  twoPlaces.onChanged(read)
  read()
  return element
}
