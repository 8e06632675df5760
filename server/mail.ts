import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Random } from './random.ts'

/** What would be mailed: a line of JSON for each code. */
const MAIL_FILE = 'mail.log'

/** Makes a code to sign in with, and "mails" it. */
export function mailCode(to: string, { dataDir, random }: { dataDir: string; random: Random }): string {
  const code = Array.from({ length: 8 }, () => random.pick('0123456789')).join('')
  appendFileSync(join(dataDir, MAIL_FILE), `${JSON.stringify({ to, code })}\n`, { mode: 0o600 })
  return code
}
