/** How bots of other places stand, as this page hears it from them: the list of a place comes only once a minute. */
const heard = new Map()
let changed = () => {}
export const onHeard = (run) => {
  changed = run
}
export const listAnew = () => changed()

export function hear(bot, stands) {
  heard.set(bot, { ...heard.get(bot), stands })
  changed()
}

/** Nobody here hears any more when that bot is done. */
export function leave(bot) {
  if (heard.get(bot)?.stands.working) heard.delete(bot)
  changed()
}

/** The row of a bot, with what was heard since its place told of it. */
export function latest(bot, row) {
  const news = heard.get(bot)
  if (!news) return row
  const told = JSON.stringify([row.working, row.preview])
  news.over ??= told
  if (news.over === told) return { ...row, ...news.stands }
  heard.delete(bot)
  return row
}
