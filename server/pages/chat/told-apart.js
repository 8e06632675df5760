import { keepIfRoom } from '../shared/if-room.js'
import { isWrittenTo } from './written-to.js'

/** Which number each bot has among those of its name. */
const KEPT = 'kiv-numbers'

/** One that is still on its way here begins once it has come whole. */
export const isListed = ({ hidden, movedTo }) => !hidden && !movedTo?.back

/**
 * The names of a place's bots, by their ids. Of those that are called the same, one has its name as it is: the oldest that
 * somebody has written to, or the oldest. The others have a number. Once one was written to, each keeps what it has.
 */
export function toldApart(bots, storage = localStorage) {
  const before = storage.getItem(KEPT) ?? '[]'
  const kept = new Map(JSON.parse(before))
  const names = {}
  for (const [name, same] of Map.groupBy(bots.filter(isListed), (bot) => bot.name)) {
    const isSettled = same.length > 1 && same.some((bot) => isWrittenTo(bot) || kept.has(bot.id))
    const taken = new Set()
    for (const { id } of same.toSorted(inTurn(kept))) {
      let number = same.length > 1 ? (kept.get(id) ?? 1) : 1
      while (taken.has(number)) number += 1
      taken.add(number)
      names[id] = number > 1 ? `${name} (${number})` : name
      if (isSettled) kept.set(id, number)
      else kept.delete(id)
    }
  }
  const now = JSON.stringify([...kept])
  if (now !== before) keepIfRoom(KEPT, now, storage)
  return names
}

const inTurn = (kept) => (a, b) =>
  kept.has(b.id) - kept.has(a.id) || isWrittenTo(b) - isWrittenTo(a) || (a.createdAt ?? 0) - (b.createdAt ?? 0)
