import * as v from 'valibot'

const question = v.variant('what', [
  v.object({ id: v.number(), what: v.literal('media'), audio: v.boolean(), video: v.boolean() }),
  v.object({ id: v.number(), what: v.literal('capture'), audio: v.boolean(), video: v.boolean() }),
  v.object({ id: v.number(), what: v.literal('capture-answer'), sdp: v.string() }),
  v.object({ id: v.number(), what: v.literal('check'), name: v.string() }),
  v.object({
    id: v.number(),
    what: v.picklist([
      'notifications',
      'clipboard-read',
      'clipboard-sanitized-write',
      'fullscreen',
      'pointerLock',
      'keyboardLock',
      'screen-wake-lock',
    ]),
  }),
])
export type Question = v.InferOutput<typeof question>

/** What a page asks for; nothing where it says something else. */
export function readQuestion(text: string): Question | undefined {
  const { success, output } = v.safeParse(question, parsed(text))
  return success ? output : undefined
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
