import { accessSync, type BigIntStats, constants, lstatSync, realpathSync, type Stats, statSync } from 'node:fs'
import { dirname, isAbsolute, join, sep } from 'node:path'
import { type FileIdentity, identityOf, isSameFile } from './file-identity.ts'
import type { GroupProof, Person } from './private-group.ts'
import { type Reason, type Why, why } from './reasons.ts'

const [OTHERS_WRITE, GROUP_WRITES, ANYBODY_RUNS, STICKY] = [0o002, 0o020, 0o111, 0o1000]

/** Why a driver may not run, for the record that tells of it. */
export interface Refusal extends Why {
  readonly status: 'unavailable'
  readonly [detail: string]: unknown
}
export interface FoundDriver {
  readonly status: 'found'
  /** With every link resolved. */
  readonly path: string
  readonly fileIdentity: FileIdentity
}

export const refuse = (
  reason: Reason,
  named?: Readonly<Record<string, unknown>>,
  details?: Readonly<Record<string, unknown>>,
): Refusal => ({ status: 'unavailable', ...why(reason, named), ...details })

interface Checking {
  readonly person: Person
  /** Asked where the person's own group may write. */
  readonly proof: () => GroupProof
}

/**
 * Checks that nobody but the person and root could have put this program there, or could exchange it. It never waits, so
 * that nothing happens between its looks.
 */
export function validateDriver(candidate: string, { person, proof }: Checking): FoundDriver | Refusal {
  if (!isAbsolute(candidate)) return refuse('relativePath', {}, { candidate })
  let [entry, path, file]: [Stats?, string?, BigIntStats?] = []
  try {
    entry = lstatSync(candidate)
    path = realpathSync(candidate)
    file = statSync(path, { bigint: true })
  } catch (error) {
    return refuse('notThere', { path: candidate }, { candidate, cause: codeOf(error) })
  }
  const about = { candidate, canonicalPath: path }
  const isSafeOwner = (uid: number) => uid === person.uid || uid === 0
  if (!isSafeOwner(entry.uid) || !isSafeOwner(Number(file.uid)))
    return refuse('owner', {}, { ...about, affectedPaths: [path] })
  if (!file.isFile()) return refuse('noFile', {}, about)
  const mode = Number(file.mode)
  if (!(mode & ANYBODY_RUNS)) return refuse('noProgram', {}, about)

  let proven: GroupProof | undefined
  const isOpen = (
    item: string,
    { uid, gid, mode }: { uid: number; gid: number; mode: number },
  ): Refusal | undefined => {
    if (mode & OTHERS_WRITE) return refuse('anybodyWrites', { path: item }, { affectedPaths: [item], ...unproven() })
    if (!(mode & GROUP_WRITES) || isPrivate({ uid, gid })) return undefined
    return refuse('groupWrites', { path: item }, { affectedPaths: [item], ...unproven() })
  }
  const isPrivate = ({ uid, gid }: { uid: number; gid: number }) => {
    if (uid !== person.uid || gid !== person.gid) return false
    proven ??= proof()
    return proven.exclusive && proven.gid === person.gid && proven.name === person.username
  }
  const unproven = () => (proven && !proven.exclusive ? { permissionReason: proven.reason } : {})
  const openFolder = (folder: string): Refusal | undefined => {
    for (const part of pathsTo(folder)) {
      const found = lstatSync(part)
      if (!isSafeOwner(found.uid)) return refuse('folderOwner', { path: part }, { affectedPaths: [part] })
      // In the common temporary folder, nobody can exchange what is another's.
      const isCommon = found.isDirectory() && found.uid === 0 && found.mode & STICKY
      const open = isCommon ? undefined : isOpen(part, found)
      if (open) return open
    }
    return undefined
  }

  const open = isOpen(path, { uid: Number(file.uid), gid: Number(file.gid), mode })
  if (open) return { ...open, ...about }
  try {
    const refusal = openFolder(dirname(candidate)) ?? openFolder(dirname(path))
    if (refusal) return { ...refusal, ...about }
    accessSync(path, constants.X_OK)
  } catch (error) {
    return refuse('cannotRun', {}, { ...about, cause: codeOf(error) })
  }

  const fileIdentity = identityOf(file)
  try {
    if (!isSameFile(fileIdentity, identityOf(statSync(path, { bigint: true })))) return refuse('changed', {}, about)
  } catch (error) {
    return refuse('wentAway', {}, { ...about, cause: codeOf(error) })
  }
  return { status: 'found', path, fileIdentity }
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code

/** The folder and all that it lies in, from the root. */
function pathsTo(folder: string): string[] {
  const parts = folder.split(sep).filter(Boolean)
  return ['/', ...parts.map((_, at) => join('/', ...parts.slice(0, at + 1)))]
}
