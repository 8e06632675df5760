/** Hands on what comes, and fails once it is more than this: whoever stands in for a server can send without end. */
export async function* upTo(most: number, content: AsyncIterable<Uint8Array>) {
  let size = 0
  for await (const part of content) {
    size += part.length
    if (size > most) throw new Error('there is no room for all of it')
    yield part
  }
}
