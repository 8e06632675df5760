import { createCipheriv, createDecipheriv, randomBytes, scryptSync } from 'node:crypto'

const [SALT, NONCE, TAG] = [16, 12, 16]

/** Bytes that only their password opens. */
export function seal(bytes: Uint8Array, password: string): Buffer {
  const [salt, nonce] = [randomBytes(SALT), randomBytes(NONCE)]
  const cipher = createCipheriv('aes-256-gcm', scryptSync(password, salt, 32), nonce)
  const sealed = [cipher.update(bytes), cipher.final()]
  return Buffer.concat([salt, nonce, cipher.getAuthTag(), ...sealed])
}

/** Fails with another password, and for what was changed. */
export function unseal(bytes: Buffer, password: string): Buffer {
  const [nonceAt, tagAt, dataAt] = [SALT, SALT + NONCE, SALT + NONCE + TAG]
  const key = scryptSync(password, bytes.subarray(0, nonceAt), 32)
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(nonceAt, tagAt))
  decipher.setAuthTag(bytes.subarray(tagAt, dataAt))
  return Buffer.concat([decipher.update(bytes.subarray(dataAt)), decipher.final()])
}
