import { DataDirLeaseError, type DataDirLeaseRecord, isLeaseOwner } from './lease-record.ts'
import { errorCode, ifPossible, type Machine } from './machine.ts'

/**
 * Records on the disk. Each is written whole under a name of its own and then linked to the name that counts, which
 * fails when that name is taken: of all who try, one succeeds, and nobody ever reads half a record.
 */

export const CANDIDATE = '.candidate-'

/** Answers whether the record now stands at the path; another one is left there as it is. */
export function publishRecord(
  machine: Machine,
  path: string,
  record: DataDirLeaseRecord,
  prepareMessage: string,
  acquireMessage: string,
): boolean {
  const candidate = writeCandidate(machine, path, record, prepareMessage)
  try {
    return linkCandidate(machine, candidate, path, acquireMessage)
  } finally {
    removeCandidate(machine, candidate)
  }
}

export function writeCandidate({ files }: Machine, path: string, record: DataDirLeaseRecord, message: string): string {
  const candidate = `${path}${CANDIDATE}${record.pid}-${record.token}`
  attempt(message, () => files.create(candidate, `${JSON.stringify(record)}\n`))
  return candidate
}

export function linkCandidate({ files }: Machine, candidate: string, path: string, message: string): boolean {
  try {
    files.link(candidate, path)
    return true
  } catch (cause) {
    if (errorCode(cause) === 'EEXIST') return false
    throw new DataDirLeaseError(message, { cause })
  }
}

export const removeCandidate = (machine: Machine, candidate: string) =>
  unlinkExact(machine, candidate, 'Marlzelk could not remove its lease candidate.')

/** Removes one file; one that has gone already is fine. */
export function unlinkExact({ files }: Machine, path: string, message: string) {
  attempt(message, () => {
    try {
      files.remove(path)
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error
    }
  })
}

/** Does it, or fails with a message for the person. */
export function attempt<T>(message: string, run: () => T): T {
  try {
    return run()
  } catch (cause) {
    throw new DataDirLeaseError(message, { cause })
  }
}

export const readOwner = (machine: Machine, path: string) =>
  parseRecord(
    machine,
    path,
    'The Marlzelk data-directory lease is invalid; refusing to start to protect its state.',
    isLeaseOwner,
  )

export const readReaper = (machine: Machine, path: string, token: string) =>
  parseRecord(
    machine,
    path,
    'The Marlzelk stale-lease recovery record is invalid; refusing to start to protect its state.',
    (value): value is DataDirLeaseRecord => isLeaseOwner(value) && value.targetToken === token,
  )

/** Nothing when there is no such file. A link that leads nowhere is one: it keeps the name taken. */
function parseRecord(
  { files }: Machine,
  path: string,
  invalidMessage: string,
  validate: (value: unknown) => value is DataDirLeaseRecord,
): DataDirLeaseRecord | undefined {
  const text = attempt('Marlzelk cannot read the data-directory lease; refusing to start to protect its state.', () => {
    try {
      return files.read(path)
    } catch (error) {
      if (errorCode(error) !== 'ENOENT' || ifPossible(() => files.linkTarget(path))) throw error
    }
  })
  if (text === undefined) return undefined
  const record = attempt(invalidMessage, (): unknown => JSON.parse(text))
  if (validate(record)) return record
  throw new DataDirLeaseError(invalidMessage)
}
