/** Whether anything was said with a bot. One of this place comes with its last message, one of another place with its start. */
export const isWrittenTo = ({ messages = [], preview }) => messages.length > 0 || Boolean(preview)

/** The conversation that was last written in. That of a bot which moved here before anybody wrote to it only looks newer. */
export function lastWritten(bots) {
  const conversationsOf = (bot) =>
    bot.tasks.map(({ threadId, updatedAt }) => {
      const isEmpty = threadId === bot.threadId && !isWrittenTo(bot)
      return { bot: bot.id, thread: threadId, updatedAt, isEmpty }
    })
  return bots.flatMap(conversationsOf).sort((a, b) => a.isEmpty - b.isEmpty || b.updatedAt - a.updatedAt)[0]
}
