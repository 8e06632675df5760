import { createHash } from 'node:crypto'

/** The eight digits by which places know each other: made of a server's identity, and telling nothing about its address. */
export const placeKey = (identity: string) => createHash('sha256').update(identity).digest('hex').slice(0, 8)

/** By which the bots of one place call a bot of another. Every place works it out by itself, to the same text. */
export const linkedAddress = (identity: string, botId: string) => `link-${placeKey(identity)}-${botId}`
