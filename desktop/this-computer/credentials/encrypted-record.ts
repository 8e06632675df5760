import { constants } from 'node:fs'
import { open, rm } from 'node:fs/promises'
import type { Secrets } from '../../../platform/secrets.ts'
import { removeDrafts, replaceFile } from '../../ground/json-file.ts'
import { createTurns } from '../../ground/turns.ts'

const MOST_BYTES = 65_536
const UNREADABLE = 'unreadable_record'

/** Whether a record can never be read again, and may go. All else that keeps it from being read can pass. */
export const unreadableRecord = (error: unknown): boolean => Object(error).code === UNREADABLE

/** How long to wait after so many failed reads in a row. */
export const retryDelay = (tries: number): number => [15_000, 30_000][tries - 1] ?? 60_000

/** One record in one encrypted file. A locked keyring never costs the person what was saved. */
export function createEncryptedRecord({
  file,
  secrets,
  what,
}: {
  file: string
  secrets: Secrets
  /** What it holds, as errors call it, such as "sign-in". */
  what: string
}) {
  const readFailed = `Your ${what} could not be read. Unlock your system keychain and try again.`
  const writeRefused = `Your ${what} could not be saved. Unlock your system keychain and try again.`
  const { inTurn } = createTurns()

  /** Whether a record can be saved. A key that lies beside the data, for want of a keyring, keeps no secret. */
  const available = async () => (await secrets.available()) && (await secrets.backend()) !== 'basic_text'

  async function save(text: string) {
    if (!(await available())) throw new Error(writeRefused)
    const bytes = await secrets.encrypt(text).catch((error) => {
      throw isLocked(error) ? new Error(writeRefused) : error
    })
    replaceFile(file, bytes)
  }

  return {
    available,
    /** The record, or null when there is none. */
    async read(): Promise<unknown> {
      try {
        return await readRecord()
      } catch (error) {
        throw Object.assign(new Error(readFailed), unreadableRecord(error) && { code: UNREADABLE })
      }
    },
    /** Strictly one after another. Null removes the record, also while the keyring is locked. */
    write: (value: unknown): Promise<void> =>
      inTurn(async () => {
        removeDrafts(file)
        if (value === null) await rm(file, { force: true })
        else await save(JSON.stringify(value))
      }),
  }

  async function readRecord(): Promise<unknown> {
    // Not followed, so that no link can have another file read or removed.
    const handle = await open(file, constants.O_RDONLY | constants.O_NOFOLLOW).catch((error) => {
      if (error.code === 'ENOENT') return undefined
      throw error
    })
    if (!handle) return null
    try {
      const found = await handle.stat()
      if (!found.isFile() || found.size > MOST_BYTES) throw unreadable()
      if (!(await available())) throw new Error('locked')
      const bytes = await handle.readFile()
      return JSON.parse(await opened(bytes))
    } catch (error) {
      throw error instanceof SyntaxError ? unreadable() : error
    } finally {
      await handle.close()
    }
  }

  /** A keyring that closes meanwhile says nothing about the record. */
  async function opened(bytes: Uint8Array): Promise<string> {
    try {
      return await secrets.decrypt(bytes)
    } catch (error) {
      throw Object(error).name === 'OtherKey' ? unreadable() : error
    }
  }
}

/** The person was asked to unlock the keyring, and didn't. */
const isLocked = (error: unknown) => Object(error).name === 'KeyringLocked'
const unreadable = () => Object.assign(new Error('unreadable'), { code: UNREADABLE })
