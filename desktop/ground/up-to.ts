/** Hands on what comes, and fails once it is more than this: whoever stands in for a server can send without end. */
export async function* upTo(
  most: number,
  content: AsyncIterable<Uint8Array>,
  { otherwise }: { /** What is wrong then. */ readonly otherwise: string },
) {
  let size = 0
  for await (const part of content) {
    size += part.length
    if (size > most) throw new Error(otherwise)
    yield part
  }
}
