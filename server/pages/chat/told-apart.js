import { isWrittenTo } from './written-to.js'

/**
 * The names of a place's bots, by their ids. Of those that are called the same, one has its name as it is: the oldest that
 * somebody has written to, or the oldest. The others have a number.
 */
export function toldApart(bots) {
  const inTurn = bots.toSorted((a, b) => isWrittenTo(b) - isWrittenTo(a) || (a.createdAt ?? 0) - (b.createdAt ?? 0))
  const seen = {}
  return Object.fromEntries(
    inTurn.map(({ id, name }) => {
      seen[name] = (seen[name] ?? 0) + 1
      return [id, seen[name] > 1 ? `${name} (${seen[name]})` : name]
    }),
  )
}
