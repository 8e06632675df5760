import * as v from 'valibot'

/** What a server's event stream tells, as far as an ask needs it. */
const frameForm = v.variant('kind', [
  v.object({ kind: v.literal('hello') }),
  v.object({
    kind: v.literal('runtime'),
    event: v.object({
      type: v.string(),
      threadId: v.string(),
      turnId: v.nullish(v.string()),
      streamKind: v.nullish(v.string()),
      itemType: v.nullish(v.string()),
      itemId: v.nullish(v.string()),
      delta: v.nullish(v.string()),
      text: v.nullish(v.string()),
      ok: v.nullish(v.boolean()),
    }),
  }),
  v.object({
    kind: v.literal('message'),
    threadId: v.string(),
    message: v.object({
      role: v.string(),
      kind: v.nullish(v.string()),
      text: v.nullish(v.string()),
      turnId: v.nullish(v.string()),
      sendId: v.nullish(v.string()),
      steered: v.nullish(v.boolean()),
      card: v.nullish(v.looseObject({})),
    }),
  }),
])
export type EventFrame = v.InferOutput<typeof frameForm>

/** Reads server-sent events for as long as they come. What is no such frame is passed over. */
export async function* readFrames(body: ReadableStream<Uint8Array>, signal: AbortSignal): AsyncGenerator<EventFrame> {
  const reader = body.pipeThrough(new TextDecoderStream() as ReadableWritablePair<string, Uint8Array>).getReader()
  const leave = () => void reader.cancel().catch(() => {})
  signal.addEventListener('abort', leave)
  let rest = ''
  let data: string[] = []
  try {
    while (!signal.aborted) {
      // A server that goes away breaks off, and says no end.
      const { done, value } = await reader.read().catch(() => ({ done: true, value: undefined }))
      if (done) return
      const lines = (rest + value).split('\n')
      rest = lines.pop() ?? ''
      for (const line of lines.map((each) => each.replace(/\r$/, ''))) {
        if (line.startsWith('data:')) data.push(line.slice(5).replace(/^ /, ''))
        if (line) continue
        const frame = parse(data.join('\n'))
        data = []
        if (frame) yield frame
      }
    }
  } finally {
    signal.removeEventListener('abort', leave)
    leave()
  }
}

function parse(data: string): EventFrame | undefined {
  try {
    const read = v.safeParse(frameForm, JSON.parse(data))
    return read.success ? read.output : undefined
  } catch {
    return undefined // No JSON.
  }
}
