import { execFile } from 'node:child_process'
import { userInfo } from 'node:os'

const GETENT = '/usr/bin/getent'
const LIMIT_MS = 1_500
const MAX_OUTPUT = 256 * 1024

/** Who runs the app. */
export interface Person {
  readonly uid: number
  readonly gid: number
  readonly username: string
}

export type GroupProof =
  | { readonly exclusive: true; readonly gid: number; readonly name: string }
  | { readonly exclusive: false; readonly reason: string }

type Lookup = { readonly text: string } | { readonly failed: string }
export type LookUp = (...asked: string[]) => Promise<Lookup>

export function thisPerson(): Person {
  const { uid, gid, username } = userInfo()
  return { uid: process.getuid?.() ?? uid, gid: process.getgid?.() ?? gid, username }
}

/** Asks the system for its accounts and groups. A directory service can take its time. */
const getent: LookUp = (...asked) =>
  new Promise((done) => {
    const options = {
      env: { LANG: 'C', LC_ALL: 'C' },
      timeout: LIMIT_MS,
      killSignal: 'SIGKILL',
      maxBuffer: MAX_OUTPUT,
    } as const
    execFile(GETENT, asked, options, (error, text) => {
      if (error?.code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER') done({ failed: 'lookup-output-too-large' })
      else if (error?.killed) done({ failed: 'lookup-timeout' })
      else done(error || !text ? { failed: 'lookup-failed' } : { text })
    }).stdin?.end()
  })

const rowsOf = (text: string) =>
  text
    .split(/\r?\n/)
    .filter(Boolean)
    .map((line) => line.split(':'))
const isNumber = (field: string | undefined) => /^\d+$/.test(field ?? '')

/** Proves that the person's own group is theirs alone: then what it may write, only they may. */
export async function privatePrimaryGroup(
  { uid, gid, username }: Person,
  lookUp: LookUp = getent,
): Promise<GroupProof> {
  const refused = (reason: string): GroupProof => ({ exclusive: false, reason })
  if (!Number.isInteger(uid) || !Number.isInteger(gid) || !username) return refused('identity-unavailable')

  const found = await lookUp('group', String(gid))
  if ('failed' in found) return refused(found.failed)
  const [group = [], ...others] = rowsOf(found.text)
  const [name, , number, members = ''] = group
  const isOwn = others.length === 0 && group.length === 4 && isNumber(number) && Number(number) === gid
  if (!isOwn || name !== username) return refused('primary-group-not-private')
  if (members.split(',').some((member) => member && member !== username)) return refused('primary-group-shared')

  const listed = await lookUp('passwd')
  if ('failed' in listed) return refused(listed.failed)
  const accounts = rowsOf(listed.text)
  const isWhole = (row: readonly string[]) => row.length === 7 && isNumber(row[2]) && isNumber(row[3])
  if (accounts.length === 0 || !accounts.every(isWhole)) return refused('lookup-malformed')
  const [only, another] = accounts.filter((row) => Number(row[3]) === gid)
  const isAlone = !another && only?.[0] === username && Number(only[2]) === uid
  return isAlone ? { exclusive: true, gid, name: username } : refused('primary-group-shared')
}

/**
 * Whoever checks a path must not wait in the middle, or somebody could exchange what was checked. So a check runs once to see
 * whether it needs the proof, which is then fetched for the check that counts.
 */
export async function proofFor(
  check: (proof: () => GroupProof) => unknown,
  fetch: () => Promise<GroupProof>,
): Promise<() => GroupProof> {
  let fetched: GroupProof = { exclusive: false, reason: 'lookup-failed' }
  let isNeeded = false
  const proof = () => {
    isNeeded = true
    return fetched
  }
  check(proof)
  if (isNeeded) fetched = await fetch().catch(() => fetched)
  return () => fetched
}
