/** What the app says of a key that somebody changed on a phone. */
export interface KeyAnswer {
  readonly status: number
  readonly body: unknown
}

/** The app alone saves keys. */
export function createKeyChanges(post: (message: object) => void) {
  const waiting = new Map<unknown, (answer: KeyAnswer) => void>()
  let last = 0
  return {
    ask(patch: unknown): Promise<KeyAnswer> {
      last += 1
      post({ type: 'marlzelk:companion-provider-key', id: last, patch })
      return new Promise((done) => waiting.set(last, done))
    },
    hear(message: unknown) {
      const { type, id, status, body } = { ...(message as KeyAnswer & { type?: unknown; id?: unknown }) }
      if (type !== 'marlzelk:companion-provider-key-result') return
      waiting.get(id)?.({ status, body })
      waiting.delete(id)
    },
  }
}
