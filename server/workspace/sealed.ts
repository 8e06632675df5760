import { createCipheriv, createDecipheriv, randomBytes, scryptSync } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { open } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'

/** By which everybody who passes a backup on knows it for one. */
const MARK = Buffer.from('KIV-WORKSPACE-1\n')
const [SALT, NONCE, TAG] = [16, 12, 16]
const HEAD = MARK.length + SALT + NONCE

/** Copies a file, however large, as bytes that only their password opens. */
export async function seal(from: string, to: string, password: string) {
  const [salt, nonce] = [randomBytes(SALT), randomBytes(NONCE)]
  const cipher = createCipheriv('aes-256-gcm', scryptSync(password, salt, 32), nonce)
  async function* whole(sealed: AsyncIterable<Uint8Array>) {
    yield Buffer.concat([MARK, salt, nonce])
    yield* sealed
    yield cipher.getAuthTag()
  }
  await pipeline(createReadStream(from), cipher, whole, createWriteStream(to, { mode: 0o600 }))
}

/** Fails with another password, and for what was changed: the copy is nothing then. */
export async function unseal(from: string, to: string, password: string) {
  const [head, tag] = [Buffer.alloc(HEAD), Buffer.alloc(TAG)]
  const file = await open(from)
  const end = (await file.stat()).size - TAG
  try {
    await file.read(head, 0, HEAD, 0)
    await file.read(tag, 0, TAG, Math.max(0, end))
  } finally {
    await file.close()
  }
  if (!head.subarray(0, MARK.length).equals(MARK) || end <= HEAD) throw new Error('no backup')
  const [salt, nonce] = [head.subarray(MARK.length, -NONCE), head.subarray(-NONCE)]
  const decipher = createDecipheriv('aes-256-gcm', scryptSync(password, salt, 32), nonce).setAuthTag(tag)
  await pipeline(
    createReadStream(from, { start: HEAD, end: end - 1 }),
    decipher,
    createWriteStream(to, { mode: 0o600 }),
  )
}
