const LISTENING_LINE = 'marlzelk server on '

/** Hears the line with which a server says that it listens, however its output is cut into pieces. */
export function listeningSignal() {
  const { promise: announced, resolve: announce } = Promise.withResolvers<void>()
  let tail = ''
  let heard = false

  return {
    hear(chunk: string) {
      if (heard) return
      const text = tail + chunk
      tail = text.slice(-LISTENING_LINE.length)
      if (!text.includes(LISTENING_LINE)) return
      heard = true
      announce()
    },
    heard: () => heard,
    announced,
  }
}
