/** The names of a place's bots, by their ids. Of those that are called the same, all but the oldest have a number. */
export function toldApart(bots) {
  const oldest = bots.toSorted((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0))
  const seen = {}
  return Object.fromEntries(
    oldest.map(({ id, name }) => {
      seen[name] = (seen[name] ?? 0) + 1
      return [id, seen[name] > 1 ? `${name} (${seen[name]})` : name]
    }),
  )
}
