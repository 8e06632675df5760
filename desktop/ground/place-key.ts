import { createHash } from 'node:crypto'

/** The eight digits by which places know each other: made of a server's identity, and telling nothing about its address. */
export const placeKey = (identity: string) => createHash('sha256').update(identity).digest('hex').slice(0, 8)
