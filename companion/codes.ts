import { randomBytes, randomInt } from 'node:crypto'
import { TOKEN_PREFIXES } from '../desktop/ground/token-forms.ts'

const LASTS_MS = 10 * 60_000
/** Six digits are soon tried out. */
const MOST_MISTAKES = 10

interface Code {
  /** For people to type. */
  readonly code: string
  /** The same for a camera, too long to be guessed. */
  readonly token: string
  readonly expiresAt: number
}

/** The codes by which a device comes in: one is shown, and the one before may still be typed. */
export function createCodes({ now = Date.now }: { now?: () => number } = {}) {
  let codes: readonly Code[] = []
  let isOpen = false
  let mistakes = 0
  const valid = () => codes.filter(({ expiresAt }) => expiresAt > now())

  function close() {
    codes = []
    isOpen = false
    mistakes = 0
  }
  function show() {
    const code = String(randomInt(1_000_000)).padStart(6, '0')
    const token = TOKEN_PREFIXES.pairing + randomBytes(32).toString('base64url')
    codes = [{ code, token, expiresAt: now() + LASTS_MS }, ...valid().slice(0, 1)]
    isOpen = true
    mistakes = 0
  }

  return {
    /** The one that is shown. */
    shown: (): Code | null => (isOpen && valid()[0]) || null,
    open() {
      close()
      show()
    },
    renew: show,
    /** Without a token, whichever is open. */
    close(token?: string | null) {
      if (token === undefined || token === null || token === codes[0]?.token) close()
    },
    /** Lets one device in. After too many mistakes, nobody. */
    redeem(given: unknown): boolean {
      if (valid().some(({ code, token }) => given === code || given === token)) {
        close()
        return true
      }
      mistakes += 1
      if (mistakes >= MOST_MISTAKES) close()
      return false
    },
  }
}
export type Codes = ReturnType<typeof createCodes>
