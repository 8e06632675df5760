import { userInfo } from 'node:os'
import { type CommandOutput, commandOutput } from './command-output.ts'

/** What computers call an account when nobody gave it a person's name. */
const NOBODY = ['admin', 'administrator', 'user', 'guest', 'student', 'owner', 'root', 'test']

/** The person's full name, as the account on this computer has it; none when that is hardly a name. */
export async function accountFullName({
  platform = process.platform,
  user = userInfo(),
  run = commandOutput,
}: {
  platform?: NodeJS.Platform
  user?: { readonly username: string; readonly uid: number }
  run?: CommandOutput
} = {}): Promise<string | null> {
  if (platform === 'darwin') return personName(await run('/usr/bin/id', ['-F']), user.username)
  if (platform !== 'linux' || !(user.uid >= 0)) return null
  const [, , , , comment] = (await run('getent', ['passwd', String(user.uid)])).trim().split(':')
  return personName(comment, user.username)
}

function personName(full = '', login: string): string | null {
  const [name = ''] = full.split(',')
  const text = name.trim().slice(0, 100)
  if (!text || /[@\d]/.test(text)) return null
  return [...NOBODY, login.trim().toLowerCase()].includes(text.toLowerCase()) ? null : text
}
