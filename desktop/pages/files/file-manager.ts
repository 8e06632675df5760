import fsp from 'node:fs/promises'
import nodePath from 'node:path'
import type { Desk } from '../../../platform/desk.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { isNetworkPath, localTarget, type PathRules } from './local-path.ts'

const CHECK_MS = 3_000
const OPEN_MS = 10_000

type Open = Desk['openPath']

interface Surroundings {
  readonly files?: Pick<typeof fsp, 'realpath' | 'stat'>
  readonly rules?: PathRules
}

/** Shows a file or folder of this computer in its folder. */
export async function revealInFolder(
  rawPath: unknown,
  { reveal, files = fsp, rules }: Surroundings & { readonly reveal: Desk['reveal'] },
): Promise<'shown' | 'missing' | 'invalid'> {
  const path = localTarget(rawPath, rules)
  if (!path) return 'invalid'
  const status = await files.stat(path).catch(() => undefined)
  if (!status) return 'missing'
  if (!status.isFile() && !status.isDirectory()) return 'invalid'
  reveal(path)
  return 'shown'
}

/** Opens a plain folder of this computer and nothing else: the system would run a program that it is given. */
export async function openFolder(
  rawPath: unknown,
  {
    open,
    files = fsp,
    rules = nodePath,
    clock = realClock,
  }: Surroundings & { readonly open: Open; readonly clock?: Clock },
): Promise<'opened' | 'failed' | 'missing' | 'not-folder' | 'invalid'> {
  const path = localTarget(rawPath, rules)
  if (!path) return 'invalid'
  // A network mount that is gone can keep every look at it waiting.
  const found = await within(clock, CHECK_MS, plainFolder(path, files, rules), 'not-folder')
  if (typeof found === 'string') return found
  // The program that opens folders can go on running after it has shown this one.
  const problem = await within(clock, OPEN_MS, whyNotOpened(open, found.folder), '')
  return problem ? 'failed' : 'opened'
}

/** Opens the folder of the app's own logs. */
export async function openLogsFolder(folder: string, { open }: { readonly open: Open }) {
  await fsp.mkdir(folder, { recursive: true }).catch(() => {})
  const error = await whyNotOpened(open, folder)
  return error ? { folder, opened: false, error: error.slice(0, 300) } : { folder, opened: true }
}

const whyNotOpened = (open: Open, path: string) =>
  open(path).catch((error: Error) => error.message || 'it could not be opened')

async function plainFolder(
  path: string,
  { realpath, stat }: NonNullable<Surroundings['files']>,
  rules: PathRules,
): Promise<{ readonly folder: string } | 'missing' | 'not-folder'> {
  const folder = await realpath(path).catch(() => undefined)
  if (!folder) return 'missing'
  if (isNetworkPath(folder)) return 'not-folder'
  const status = await stat(folder).catch(() => undefined)
  if (!status) return 'missing'
  if (!status.isDirectory() || rules.extname(folder).length > 1) return 'not-folder'
  return (await isBundle(folder)) ? 'not-folder' : { folder }

  /** What can't be looked into may be one. */
  async function isBundle(folder: string): Promise<boolean> {
    return stat(rules.join(folder, 'Contents', 'Info.plist')).then(
      () => true,
      ({ code }: NodeJS.ErrnoException) => code !== 'ENOENT' && code !== 'ENOTDIR',
    )
  }
}

/** The work's answer, or the other one once the time is up. */
function within<Answer>(clock: Clock, ms: number, work: Promise<Answer>, otherwise: Answer): Promise<Answer> {
  const { promise: tooLate, resolve } = Promise.withResolvers<Answer>()
  const callOff = clock.after(ms, () => resolve(otherwise))
  return Promise.race([work, tooLate]).finally(callOff)
}
