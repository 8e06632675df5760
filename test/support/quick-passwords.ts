import crypto, { hash } from 'node:crypto'
import { syncBuiltinESMExports } from 'node:module'

/** Has the key of a password take no time from now on: it is made slow for whoever guesses, and nobody guesses a made-up one. */
export function takeQuickPasswords() {
  const scryptSync = (password: string, salt: Uint8Array, size: number) =>
    hash('sha256', `${password} ${Buffer.from(salt).toString('hex')}`, 'buffer').subarray(0, size)
  Object.assign(crypto, { scryptSync })
  syncBuiltinESMExports()
}
