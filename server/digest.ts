import { createHash } from 'node:crypto'

/** By which a secret is known again, without being kept. */
export const digest = (secret: string) => createHash('sha256').update(secret).digest('hex')
