import { randomBytes, randomInt, randomUUID } from 'node:crypto'

/** Chance, as a world's servers meet it. */
export interface Random {
  /** A UUID. */
  id(): string
  /** 32 bytes as 43 characters. */
  secret(): string
  /** One character of a text. */
  pick(from: string): string
}

export const realRandom: Random = {
  id: randomUUID,
  secret: () => randomBytes(32).toString('base64url'),
  pick: (from) => from.charAt(randomInt(from.length)),
}
