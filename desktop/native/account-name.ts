import { userInfo } from 'node:os'
import { type CommandOutput, commandOutput } from './command-output.ts'

/** Names of accounts, not of people. */
const NOBODY = ['admin', 'administrator', 'user', 'guest', 'student', 'owner', 'root', 'test']
const MAX_LENGTH = 100

/** The person's name as this computer's account has it, to greet them by; null when it doesn't look like one. */
export async function accountName({
  platform = process.platform,
  user = userInfo,
  run = commandOutput,
}: {
  platform?: NodeJS.Platform
  user?: () => { readonly username: string; readonly uid: number }
  run?: CommandOutput
} = {}): Promise<string | null> {
  const account = accountOf(user)
  if (!account) return null
  const { username, uid } = account
  if (platform === 'darwin') return personsName(await run('/usr/bin/id', ['-F']), username)
  if (platform !== 'linux' || !(uid >= 0)) return null
  const comment = (await run('getent', ['passwd', String(uid)])).trim().split(':')[4] ?? ''
  return personsName(comment, username)
}

/** An account that the system doesn't list has no name, and asking for it fails. */
function accountOf<Account>(user: () => Account): Account | undefined {
  try {
    return user()
  } catch {
    return undefined
  }
}

/** The name before the first comma: an office and telephone numbers may follow. */
function personsName(full: string, login: string): string | null {
  const name = [...(full.split(',')[0] ?? '').trim()].slice(0, MAX_LENGTH).join('')
  const plain = name.toLowerCase()
  if (!name || /[@\d]/.test(name) || NOBODY.includes(plain) || plain === login.trim().toLowerCase()) return null
  return name
}
