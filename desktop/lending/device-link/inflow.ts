import type { Duplex } from 'node:stream'

/** More at once would cost more than the bytes in them, where somebody sends one byte at a time. */
const MOST_WRITES = 64
const BLOCK_BYTES = 65_536

/** What the other end sent, on its way into a socket that is slow or not there yet. `taken` tells what it has taken. */
export function createInflow(taken: (bytes: number) => void) {
  let socket: Duplex | undefined
  const blocks: { readonly bytes: Buffer; used: number }[] = []
  let writes = 0
  let isLast = false

  function write(bytes: Buffer) {
    writes += 1
    socket?.write(bytes, (error) => {
      writes -= 1
      if (error) return
      taken(bytes.length)
      pump()
    })
  }

  function pump() {
    while (socket && writes < MOST_WRITES) {
      const block = blocks.shift()
      if (!block) break
      write(block.bytes.subarray(0, block.used))
    }
    if (isLast && blocks.length === 0 && socket?.writableEnded === false) socket.end()
  }

  return {
    join(to: Duplex) {
      socket = to
      pump()
    },
    /** The bytes are copied: what holds them may be far longer. */
    add(bytes: Uint8Array) {
      if (socket && writes < MOST_WRITES && blocks.length === 0) return write(Buffer.from(bytes))
      let last = blocks.at(-1)
      if (!last || last.bytes.length - last.used < bytes.length) {
        last = { bytes: Buffer.allocUnsafe(Math.max(BLOCK_BYTES, bytes.length)), used: 0 }
        blocks.push(last)
      }
      last.bytes.set(bytes, last.used)
      last.used += bytes.length
    },
    /** Nothing follows. */
    end() {
      isLast = true
      pump()
    },
    hasEnded: () => isLast,
  }
}
