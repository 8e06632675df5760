import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type ServerHere, withRoom } from './answers.ts'
import { type BothSides, bringAttachment } from './attachments.ts'

test('an attachment that doesn’t end stays away, and takes neither the memory nor the turn of others', async () => {
  const part = new Uint8Array(16 * 2 ** 20)
  let sent = 0
  const body = new ReadableStream({
    pull(stream) {
      sent += 1
      if (sent > 50) stream.close()
      else stream.enqueue(part)
    },
  })
  const kept: number[] = []
  const sides = {
    session: { fetch: async () => new Response(body) },
    local: { upload: async (_: string, bytes: Uint8Array) => kept.push(bytes.length) },
  } as unknown as BothSides
  await bringAttachment(sides, 'map.txt')
  assert.deepEqual([kept, sent < 50], [[], true])
})

test('attachments never fill this computer’s disk', async () => {
  let free = 131 * 2 ** 20
  const local = {
    async upload(_, bytes) {
      free -= bytes.length
      return { ok: true, status: 200, own: true, body: {} }
    },
  } as Partial<ServerHere> as ServerHere
  const session = { fetch: async () => new Response(new Uint8Array(2 ** 20)) }
  const sides = { session, local: withRoom(local, async () => free) } as unknown as BothSides
  for (let number = 0; number < 10; number += 1) await bringAttachment(sides, `${number}.png`)
  assert.equal(free, 128 * 2 ** 20)
})
