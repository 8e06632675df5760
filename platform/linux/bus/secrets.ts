import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import type { Off } from '../../events.ts'
import type { Secrets } from '../../secrets.ts'
import { writeWhole } from '../write-whole.ts'
import type { Bus } from './bus.ts'
import { createKeyring, KeyringLocked } from './keyring.ts'

interface Keys {
  readonly backend: 'secret_service' | 'basic_text'
  /** The first one encrypts, every one decrypts. */
  readonly all: readonly [Buffer, ...Buffer[]]
  /** Another keyring has more, and is locked. */
  readonly hasLocked: boolean
}

/** How often a locked keyring may ask the person: at this call, as long as they didn't refuse in this run, or not at all. */
type Asks = 'always' | 'once' | 'never'

class OtherKey extends Error {
  override readonly name = 'OtherKey'
}

/** The keyring answers, and hasn't had the key for a while. Whoever saves something gives it a new one. */
class KeyLost extends Error {}

/** No keyring is there, as in the run before: the person has switched it off, or uses another desktop. */
class KeyringGone extends Error {
  override readonly name = 'KeyringGone'
  /** The file's, which encrypts what is saved meanwhile. */
  readonly key: Buffer

  constructor(key: Buffer) {
    super('there is no keyring any more')
    this.key = key
  }
}

export interface OwnSecrets extends Secrets {
  /** For what the person didn't ask to save: once they have left their keyring locked, it asks no more in this run. */
  encryptInPassing: Secrets['encrypt']
}

const kept = 'The keyring holds the key of this data.\n'
const lost = 'The keyring held the key of this data, and had lost it when the app last looked.\n'
const gone = 'A keyring holds the key of this data, and there was none when the app last looked.\n'
/** Milliseconds that a keyring may take until it has all that it holds. */
const upByThen = 60_000
const version = 1
const keyLength = 32
const nonceLength = 12
const tagLength = 16

/**
 * Encrypts with a random key that the desktop's keyring keeps, or a file beside the data where there is no keyring.
 *
 * No key is ever replaced or removed, since somebody's data hangs on it, and callers throw away what a key that is
 * there doesn't open. So once the keyring holds the key, a note in the folder says so: then a keyring that is late or
 * gone makes secrets unavailable until it answers, and no second key takes its place. Where the next run finds none either,
 * new texts get a key in a file, and old ones still wait. So do those whose key lies in a keyring that stays locked, as when
 * its password is forgotten: new texts get a key in the default one. A key from a time without a keyring stays in its file
 * and goes on opening old texts.
 */
export function createSecrets({
  bus,
  folder,
  app,
  env,
  onUnlock = () => () => {},
  now = () => performance.now(),
  log,
}: {
  bus: Bus
  folder: string
  app: string
  env: NodeJS.ProcessEnv
  /** The person unlocked their screen. */
  onUnlock?: (run: () => void) => Off
  now?: () => number
  log: (line: string) => void
}): OwnSecrets {
  const keyring = createKeyring({
    bus,
    label: `${app} data key`,
    attributes: { application: app, use: 'data-key' },
    onKde: /kde/i.test(env.XDG_CURRENT_DESKTOP ?? ''),
  })
  const keyFile = join(folder, 'data-key')
  const noteFile = join(folder, 'data-key-in-keyring')
  let found: Keys | undefined
  let looking: Promise<unknown> = Promise.resolve()
  let refused = false
  /** Since when the keyring has been there without the key. */
  let missed: number | undefined
  /** This run found no keyring at some time. */
  let wasGone = false
  let told = false

  return {
    // A locked keyring is there: whoever saves something has it ask the person.
    available: () =>
      keys('never').then(
        () => true,
        (error) => [KeyringLocked, KeyringGone, KeyLost].some((kind) => error instanceof kind),
      ),
    // Only a keyring that holds the key makes secrets unavailable.
    backend: () =>
      keys('never').then(
        ({ backend }) => backend,
        (error) => (error instanceof KeyringGone ? 'basic_text' : 'secret_service'),
      ),
    encrypt: (text, { mayAsk } = { mayAsk: true }) => encrypt(text, mayAsk ? 'always' : 'never'),
    encryptInPassing: (text) => encrypt(text, 'once'),
    async decrypt(bytes) {
      if (bytes[0] !== version || bytes.length < 1 + nonceLength + tagLength) {
        throw new OtherKey('these bytes were not encrypted here')
      }
      // What a key in a file opens needs no keyring.
      const inFile = found ? undefined : await readKey()
      const early = inFile && unseal(inFile, bytes)
      if (early !== undefined) return early
      const known = await keys('once')
      const now = () => (known.hasLocked ? keysNow().catch(() => known) : known)
      const text = openedBy(known, bytes) ?? openedBy(await now(), bytes)
      if (text !== undefined) return text
      if (found?.hasLocked) throw new KeyringLocked()
      throw new OtherKey('the text was encrypted with another key, or changed since')
    },
    onChange(run) {
      // The password for the screen opens the keyring, too, which then tells nobody.
      const offs = [keyring.onChange(run), onUnlock(run)]
      return () => {
        for (const off of offs) off()
      }
    },
  }

  async function encrypt(text: string, asks: Asks) {
    const key = await keys(asks).then(
      ({ all }) => all[0],
      (error) => {
        if (error instanceof KeyringGone) return error.key
        throw error
      },
    )
    return seal(key, text)
  }

  /** Read once and kept; after a failure the next call looks again. One look at a time, or two would make two keys. */
  function keys(asks: Asks): Promise<Keys> {
    if (env.KIV_TEST_SECRETS === 'unavailable') return Promise.reject(new Error('secrets are unavailable'))
    const look = looking.then(async () => {
      found ??= await load(asks)
      return found
    })
    looking = look.catch((error) => {
      refused ||= asks !== 'never' && error instanceof KeyringLocked
      if (!told) log(`secrets are unavailable: ${error.message}`)
      told = true
    })
    return look
  }

  /** The person may have unlocked another keyring since. */
  function keysNow(): Promise<Keys> {
    const look = looking.then(async () => {
      found = await load('never')
      return found
    })
    looking = look.catch(() => {})
    return look
  }

  async function load(asks: Asks): Promise<Keys> {
    const inFile = await readKey()
    const note = await read(noteFile)
    try {
      const { all, hasLocked } = await fromKeyring(note, asks)
      return { backend: 'secret_service', all: inFile ? [...all, inFile] : all, hasLocked }
    } catch (error) {
      // A keyring that is there is where the key belongs, now or later.
      if (await keyring.exists()) throw error
      const wasThere = isCutOff(error) || bus.lost()
      if (note !== undefined) {
        if (wasThere || !(await wasGoneBefore(note))) throw error
        throw new KeyringGone(inFile ?? (await makeKeyFile()))
      }
      if (wasThere) throw new Error('Your keyring has just gone. Try again once it is back.')
      log(`no keyring, so the key lies in a file: ${(error as Error).message}`)
      return { backend: 'basic_text', all: [inFile ?? (await makeKeyFile())], hasLocked: false }
    }
  }

  async function fromKeyring(note: string | undefined, asks: Asks): Promise<Omit<Keys, 'backend'>> {
    const mayAsk = asks === 'always' || (asks === 'once' && !refused)
    let there = await findKeys(mayAsk)
    if (!there.open.length) {
      const saves = asks === 'always'
      if (!there.hasLocked) await allowNewKey(note, saves)
      else if (!saves) throw new KeyringLocked()
      await keyring.add(randomBytes(keyLength), mayAsk)
      // It counts only once it is found again.
      there = await findKeys(mayAsk)
    }
    const [first, ...others] = there.open
    if (!first) throw new Error('the keyring did not keep the key')
    // Before anything is encrypted with it.
    if (note !== kept) await writeWhole(noteFile, kept)
    return { all: [first, ...others], hasLocked: there.hasLocked }
  }

  /**
   * A keyring that should hold the key but doesn't may be another desktop's, or not fully up. Only when a later run
   * misses the key too was the keyring reset, and a new key may join; or when the person saves something later on.
   */
  async function allowNewKey(note: string | undefined, saves: boolean) {
    if (note === undefined || (note === lost && missed === undefined)) return
    missed ??= now()
    if (note !== lost) await writeWhole(noteFile, lost)
    const isUp = now() - missed > upByThen
    if (isUp && saves) return
    throw new (isUp ? KeyLost : Error)('the keyring no longer has the key')
  }

  /** One that is only late is there the next time. */
  async function wasGoneBefore(note: string) {
    if (note === gone && !wasGone) return true
    wasGone = true
    if (note !== gone) await writeWhole(noteFile, gone)
    missed = undefined
    return false
  }

  async function findKeys(mayAsk: boolean) {
    const { open, hasLocked } = await keyring.find(mayAsk)
    return { open: open.filter((key) => key.length === keyLength), hasLocked }
  }

  async function readKey() {
    const text = await read(keyFile)
    if (text === undefined) return undefined
    const key = Buffer.from(text, 'base64')
    // A damaged one opens nothing any more. It mustn't keep the person from saving anything ever again.
    return key.length === keyLength ? key : undefined
  }

  async function makeKeyFile() {
    const key = randomBytes(keyLength)
    if ((await read(keyFile)) !== undefined) await rename(keyFile, `${keyFile}.damaged-${Date.now()}`)
    await writeWhole(keyFile, key.toString('base64'))
    return key
  }
}

/** The keyring ended before it answered. */
const isCutOff = (error: unknown) => Object(error).dbusName === 'org.freedesktop.DBus.Error.NoReply'

function seal(key: Buffer, text: string): Uint8Array {
  const nonce = randomBytes(nonceLength)
  const cipher = createCipheriv('aes-256-gcm', key, nonce)
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([Uint8Array.of(version), nonce, cipher.getAuthTag(), sealed])
}

function openedBy({ all }: Keys, bytes: Uint8Array): string | undefined {
  for (const key of all) {
    const text = unseal(key, bytes)
    if (text !== undefined) return text
  }
  return undefined
}

function unseal(key: Buffer, bytes: Uint8Array): string | undefined {
  const tagAt = 1 + nonceLength
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(1, tagAt), { authTagLength: tagLength })
  decipher.setAuthTag(bytes.subarray(tagAt, tagAt + tagLength))
  try {
    return Buffer.concat([decipher.update(bytes.subarray(tagAt + tagLength)), decipher.final()]).toString('utf8')
  } catch {
    return undefined
  }
}

/** Undefined only when there is no such file: any other trouble must not look like a missing key. */
async function read(file: string) {
  try {
    return await readFile(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}
