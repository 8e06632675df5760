import { lstat, mkdir, open, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Secrets } from '../../../platform/secrets.ts'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { removeDrafts } from '../../ground/json-file.ts'
import type { CredentialDocument } from './secure-credential-state.ts'

/** Right after the person has logged in, a keyring may refuse for a moment. */
const CREDENTIAL_READ_DELAYS_MS = [100, 200, 400, 800] as const
/** The person waits for their bots meanwhile, so the launch goes on without keys that take longer. */
const LAUNCH_WAITS_MS = 3_000

/** "unavailable" is never "empty": a file is there, and writing over it would erase the keys that it holds. */
interface CredentialRead {
  readonly status: 'empty' | 'ok' | 'unavailable'
  readonly credentials: CredentialDocument
  readonly error?: Error
}

const realFiles = {
  /** False only when it is certain that there is no such file. */
  exists: (path: string) =>
    lstat(path).then(
      () => true,
      (error) => error.code !== 'ENOENT',
    ),
  read: (path: string): Promise<Uint8Array> => readFile(path),
  makeFolder: (path: string) => mkdir(path, { recursive: true, mode: 0o700 }),
  /** On disk for good when it returns. */
  async write(path: string, bytes: Uint8Array) {
    const handle = await open(path, 'w', 0o600)
    try {
      await handle.writeFile(bytes)
      await handle.sync()
    } finally {
      await handle.close()
    }
  },
  rename,
  remove: (path: string) => rm(path, { force: true }),
  /** Makes a rename in this folder last through a power cut. Fails on Windows, and on some disks. */
  async keepNames(folder: string) {
    const listing = await open(folder, 'r')
    await listing.sync().finally(() => listing.close())
  },
}
interface Needs {
  readonly folder: string
  readonly secrets: Secrets
  readonly log: (line: string) => void
  readonly clock?: Clock
  readonly files?: Partial<typeof realFiles>
}

/** The encrypted file of the person's keys. */
export function createSecureCredentialStore({ folder, secrets, log, clock = realClock, ...more }: Needs) {
  const files = { ...realFiles, ...more.files }
  const file = join(folder, 'credentials.bin')
  /** Keys from before, in a keyring that stays locked. Once it opens, they join those that were saved since. */
  const lockedFile = join(folder, 'credentials-locked.bin')
  /** Why the saved keys aren't there. */
  let failure: Error | undefined
  let reading: Promise<CredentialRead> | undefined

  return {
    /** Whether there is a file that this launch could not read so far. */
    unreadable: () => failure !== undefined,
    available: () => secrets.available(),

    /** The document, or an empty one where it can't be read soon. Never fails. */
    async loadSecureCredentials(): Promise<CredentialDocument> {
      removeDrafts(file)
      reading = readSecureCredentials(CREDENTIAL_READ_DELAYS_MS).then(withUnlocked)
      const { credentials, error } = await inTime(reading)
      failure = error
      if (error) {
        log(`credential store unreadable after retries (${error.message}); saved keys are not loaded this launch`)
      }
      return credentials
    },

    /**
     * The document that was unreadable, once the keyring gives it out. From then on it can be saved, too. Nothing if another
     * one has taken its place.
     */
    async readLate(): Promise<CredentialDocument | undefined> {
      // It may go on for as long as the person is asked to open the keyring.
      await reading
      while (failure) {
        const change = Promise.withResolvers<void>()
        const off = secrets.onChange(change.resolve)
        const read = await readSecureCredentials()
        if (failure && read.status === 'ok') {
          failure = undefined
          off()
          return read.credentials
        }
        failure &&= read.error ?? failure
        if (failure) await change.promise
        off()
      }
      return undefined
    },

    /**
     * Settles when the new document is in place. `confirm` has the last word, once it lies on the disk: until then the
     * old file stays as it was, whatever ends the save.
     */
    async saveSecureCredentials(
      document: CredentialDocument,
      confirm?: () => Promise<void>,
      how?: Parameters<Secrets['encrypt']>[1],
    ) {
      const locked = failure?.name === 'KeyringLocked' ? failure : undefined
      if (failure && !locked) throw new Error('The operating-system credential store could not be read this launch')
      if (!(await secrets.available())) throw new Error('The operating-system credential store is unavailable')
      const bytes = await secrets.encrypt(JSON.stringify(document), how)
      // Opening a locked keyring is enough to go on, and whoever hears this name says so.
      if (locked && !(await staysLocked())) throw locked
      await replace(bytes, async () => {
        await confirm?.()
        if (locked) await files.rename(file, lockedFile)
      })
      if (locked) failure = undefined
    },

    /** Has the person asked to open a locked keyring. */
    ask: () => void secrets.encrypt('').catch(() => {}),
    /** Takes an unreadable file out of the way; nobody reads or deletes it there. */
    moveAside: (now = Date.now()) => files.rename(file, `${file}.unreadable-${now}`),
  }

  async function replace(bytes: Uint8Array, confirm?: () => Promise<void>) {
    const draft = `${file}.${process.pid}.tmp`
    await files.makeFolder(folder)
    try {
      await files.write(draft, bytes)
      await confirm?.()
      await files.rename(draft, file)
    } catch (error) {
      removeDrafts(file)
      throw error
    }
    // The new document counts, also where this can't be done.
    await files.keepNames(folder).catch(() => {})
  }

  /** Whoever forgot a keyring's password has another one by now, which encrypts while the saved keys stay locked. */
  async function staysLocked() {
    const { error } = await readSecureCredentials()
    // Those that were locked out before are still to come back.
    return error?.name === 'KeyringLocked' && !(await files.exists(lockedFile))
  }

  async function withUnlocked(read: CredentialRead): Promise<CredentialRead> {
    if (read.status === 'unavailable' || !(await files.exists(lockedFile))) return read
    try {
      const before = readDocument(await secrets.decrypt(await files.read(lockedFile)))
      if (!before) return read
      const credentials = { ...before, ...read.credentials }
      await replace(await secrets.encrypt(JSON.stringify(credentials), { mayAsk: false }))
      await files.remove(lockedFile)
      return { status: 'ok', credentials }
    } catch {
      return read
    }
  }

  function inTime(read: Promise<CredentialRead>): Promise<CredentialRead> {
    const late = Promise.withResolvers<CredentialRead>()
    const error = Object.assign(new Error('the keyring has not answered yet'), { name: 'KeyringLocked' })
    const off = clock.after(LAUNCH_WAITS_MS, () => late.resolve({ status: 'unavailable', credentials: {}, error }))
    return Promise.race([read, late.promise]).finally(off)
  }

  async function readSecureCredentials(delays: readonly number[] = []): Promise<CredentialRead> {
    if (!(await files.exists(file))) return { status: 'empty', credentials: {} }
    let error: Error | undefined
    for (const delay of [0, ...delays]) {
      if (delay) await wait(clock, delay)
      try {
        if (!(await secrets.available())) throw new Error('the operating-system credential store is unavailable')
        const credentials = readDocument(await secrets.decrypt(await files.read(file)))
        if (!credentials) {
          return { status: 'unavailable', credentials: {}, error: new Error('the credential store is not readable') }
        }
        return { status: 'ok', credentials }
      } catch (thrown) {
        error = thrown as Error
      }
    }
    return { status: 'unavailable', credentials: {}, error }
  }
}
export type SecureCredentialStore = ReturnType<typeof createSecureCredentialStore>

function readDocument(text: string): CredentialDocument | undefined {
  try {
    const value = JSON.parse(text)
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? value : undefined
  } catch {
    return undefined
  }
}
