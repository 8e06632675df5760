import type { EventFrame } from './event-frames.ts'

/** How an ask goes on. A reply's text is all of it that there is to show. */
export type TalkUpdate =
  | { readonly kind: 'thinking' }
  | { readonly kind: 'reply'; readonly text: string }
  | { readonly kind: 'needs-you' }
  | { readonly kind: 'done'; readonly ok: boolean; readonly text: string }

type Told = Exclude<EventFrame, { readonly kind: 'hello' }>
type Runtime = Extract<EventFrame, { readonly kind: 'runtime' }>['event']
type Message = Extract<EventFrame, { readonly kind: 'message' }>['message']

/**
 * Finds, in all that a server tells, what answers one message: it waits for that message itself, and follows the bot's turn
 * that takes it up. A message that steered a turn is answered by that one, and any other by the next that begins.
 */
export function createReplyTracker({ threadId, sendId }: { readonly threadId: string; readonly sendId: string }) {
  const earlier = new Set<string>()
  let echo: { readonly steered: boolean } | undefined
  let followed: string | undefined
  let item: string | undefined
  let streamed = ''
  let shown = ''

  return (frame: EventFrame): TalkUpdate | undefined => {
    if (frame.kind === 'hello' || threadOf(frame) !== threadId) return undefined
    const about = frame.kind === 'runtime' ? frame.event : frame.message
    const turn = about.turnId ?? undefined
    if (!echo) {
      if (frame.kind === 'message' && frame.message.role === 'user' && frame.message.sendId === sendId) {
        echo = { steered: frame.message.steered === true }
        return { kind: 'thinking' }
      }
      if (turn) earlier.add(turn)
      return undefined
    }
    if (turn && !follows(turn, echo)) return undefined
    return frame.kind === 'runtime' ? hear(frame.event) : read(frame.message)
  }

  function follows(turn: string, { steered }: { readonly steered: boolean }): boolean {
    if (!followed && (steered || !earlier.has(turn))) followed = turn
    return turn === followed
  }

  function hear({ type, streamKind, itemType, itemId, delta, text, ok }: Runtime): TalkUpdate | undefined {
    if (type === 'request.opened') return { kind: 'needs-you' }
    if (type === 'turn.completed') return { kind: 'done', ok: ok === true, text: shown }
    if (type === 'item.completed' && itemType === 'assistant_text') return show(text)
    if (type !== 'content.delta' || streamKind !== 'assistant_text') return undefined
    streamed = (itemId === item ? streamed : '') + (delta ?? '')
    item = itemId ?? undefined
    return show(streamed)
  }

  function read({ role, kind, text, card }: Message): TalkUpdate | undefined {
    if (role !== 'bot') return undefined
    if (kind === 'text') return show(text)
    const isWaiting = kind === 'options' && card && !card.answered && !card.dismissed && !card.expired
    return isWaiting ? { kind: 'needs-you' } : undefined
  }

  function show(text: string | null | undefined): TalkUpdate {
    shown = text ?? ''
    return { kind: 'reply', text: shown }
  }
}

const threadOf = (frame: Told) => (frame.kind === 'runtime' ? frame.event.threadId : frame.threadId)
