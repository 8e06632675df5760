import { createCipheriv, createDecipheriv, randomBytes, scryptSync } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { open } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'

const [SALT, NONCE, TAG] = [16, 12, 16]
const HEAD = SALT + NONCE + TAG

/** Copies a file, however large, as bytes that only their password opens. */
export async function seal(from: string, to: string, password: string) {
  const [salt, nonce] = [randomBytes(SALT), randomBytes(NONCE)]
  const cipher = createCipheriv('aes-256-gcm', scryptSync(password, salt, 32), nonce)
  await pipeline(createReadStream(from), cipher, createWriteStream(to, { mode: 0o600, start: HEAD }))
  const file = await open(to, 'r+')
  try {
    await file.write(Buffer.concat([salt, nonce, cipher.getAuthTag()]), 0, HEAD, 0)
  } finally {
    await file.close()
  }
}

/** Fails with another password, and for what was changed: the copy is nothing then. */
export async function unseal(from: string, to: string, password: string) {
  const head = Buffer.alloc(HEAD)
  const file = await open(from)
  try {
    await file.read(head, 0, HEAD, 0)
  } finally {
    await file.close()
  }
  const [salt, nonce, tag] = [head.subarray(0, SALT), head.subarray(SALT, SALT + NONCE), head.subarray(SALT + NONCE)]
  const decipher = createDecipheriv('aes-256-gcm', scryptSync(password, salt, 32), nonce).setAuthTag(tag)
  await pipeline(createReadStream(from, { start: HEAD }), decipher, createWriteStream(to, { mode: 0o600 }))
}
