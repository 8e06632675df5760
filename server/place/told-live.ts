import type { Change } from '../workspace/workspace.ts'

/** For an open page, which then looks for itself: one line of JSON for each change. */
export const pageLines = () => ({
  first: '\n',
  told: ({ thread, writing, browser }: Change) => `${JSON.stringify({ thread, writing, browser })}\n`,
})

/** For whoever only listens: server-sent events with all that is said, and the turns in which bots say it. */
export function eventStream() {
  const written = new Map<string, number>()
  const frame = (value: object) => `data: ${JSON.stringify(value)}\n\n`
  const runtime = (event: object) => frame({ kind: 'runtime', event })

  return {
    first: frame({ kind: 'hello' }),
    told({ thread: threadId, writing, answer, row }: Change): string {
      if (writing !== undefined && answer) {
        const delta = writing.slice(written.get(answer) ?? 0)
        written.set(answer, writing.length)
        const about = { threadId, turnId: answer, itemId: answer, streamKind: 'assistant_text' }
        return runtime({ type: 'content.delta', ...about, delta })
      }
      if (!row) return ''
      const { id, role, kind, text } = row
      if (role === 'user') return frame({ kind: 'message', threadId, message: { role, kind, text, sendId: id } })
      const said = frame({ kind: 'message', threadId, message: { role, kind, text, turnId: id } })
      if (kind !== 'text') return said
      written.delete(id)
      // A bot here says one thing in each turn.
      return said + runtime({ type: 'turn.completed', threadId, turnId: id, ok: true })
    },
  }
}
