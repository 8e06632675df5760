import { itemKey } from '../../../desktop/moves/cloud-send/kinds.ts'
import { type Rows, row } from '../../http.ts'
import { listItems } from '../listed/items.ts'
import type { Place } from '../place.ts'

/** What is here for a send: all of it, or one item with what belongs to it. */
export const rows: Rows<Place> = (place) => [
  row({
    at: 'GET /api/cloud-send',
    who: ['owner'],
    answer({ query }) {
      const all = listItems(place, { move: query.get('move') === '1', bot: query.get('bot') })
      const item = query.get('item')
      const items = all.filter(({ key, bot }) => !item || key === item || (bot && itemKey.bot(bot) === item))
      return { v: 1, appVersion: place.version, items, chats: 1, vault: 1 }
    },
  }),
]
