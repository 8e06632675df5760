import { createHash, createHmac, timingSafeEqual } from 'node:crypto'
import { createReadStream, createWriteStream, existsSync, mkdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { Clock } from '../clock.ts'
import type { Random } from '../random.ts'
import type { Store } from '../workspace/store.ts'
import type { Device } from './devices.ts'

/** A backup of somebody's computer, with the key that opens it. */
interface Backup {
  readonly id: string
  readonly status: 'uploading' | 'ready'
  readonly device: string
  readonly email: string
  readonly sizeBytes: number
  readonly sha256: string
  readonly appVersion: string
  readonly unlockKey: string
  readonly createdAt: number
  readonly completedAt?: number
}

const PART_BYTES = 64 * 2 ** 20
const LINK_MS = 10 * 60_000
/** The organization's account with its storage, by which that is reached. */
export const STORAGE_HOST = '5c7d1e0b9a3f4d2c8e6b7a1f0d9c3b2e.r2.cloudflarestorage.com'

/** The backups that an organization keeps of its people's computers. Their bytes lie in its storage, one object each. */
export function openBackups({
  dataDir,
  store,
  clock,
  random,
}: {
  dataDir: string
  store: Store
  clock: Clock
  random: Random
}) {
  const backups = store.records<Backup>('backup')
  const secrets = store.records<{ readonly id: string; readonly secret: string }>('storage')
  const { secret } = secrets.get('storage') ?? secrets.put({ id: 'storage', secret: random.secret() })
  const folder = join(dataDir, 'storage')
  const objectAt = (name: string) => join(folder, name)
  const partName = (id: string, part: number) => `${id}.${part}`
  const partCount = ({ sizeBytes }: Backup) => Math.ceil(sizeBytes / PART_BYTES)
  const partSize = ({ sizeBytes }: Backup, part: number) => Math.min(PART_BYTES, sizeBytes - (part - 1) * PART_BYTES)
  const signature = (what: string) => createHmac('sha256', secret).update(what).digest('hex')

  /** An address that lets whoever has it read or write one object for a while. */
  function sign(method: 'GET' | 'PUT', name: string, size: number) {
    const expiresAt = clock.now() + LINK_MS
    const query = new URLSearchParams({ size: String(size), expires: String(expiresAt) })
    query.set('signature', signature(`${method} ${name} ${size} ${expiresAt}`))
    return { url: `https://${STORAGE_HOST}/backups/${name}?${query}`, expiresAt }
  }

  function remove(backup: Backup) {
    for (let part = 1; part <= partCount(backup); part += 1)
      rmSync(objectAt(partName(backup.id, part)), { force: true })
    rmSync(objectAt(backup.id), { force: true })
    backups.remove(backup.id)
  }

  return {
    /** Nobody sees those of somebody else. */
    of: ({ email }: Device) => backups.all().filter((one) => one.email === email),
    all: backups.all,
    get: (id = '', { email }: Device) => {
      const found = backups.get(id)
      return found?.email === email ? found : undefined
    },
    begin({ id: device, email }: Device, given: Pick<Backup, 'sizeBytes' | 'sha256' | 'appVersion' | 'unlockKey'>) {
      // What a killed app left there, it begins anew.
      for (const left of backups.all()) if (left.device === device && left.status === 'uploading') remove(left)
      const made = { ...given, id: random.id(), device, email, status: 'uploading', createdAt: clock.now() } as const
      return { backup: backups.put(made), partSizeBytes: PART_BYTES, partCount: partCount(made) }
    },
    part(backup: Backup, partNumber: number) {
      const sizeBytes = partSize(backup, partNumber)
      const headers = { 'Content-Length': String(sizeBytes) }
      return { partNumber, sizeBytes, headers, ...sign('PUT', partName(backup.id, partNumber), sizeBytes) }
    },
    /** Puts all parts together. Nothing when one of them isn't what was sent, or the whole isn't what was announced. */
    async complete(backup: Backup, parts: readonly { readonly partNumber: number; readonly etag: string }[]) {
      const files = parts.map(({ partNumber }) => objectAt(partName(backup.id, partNumber)))
      if (parts.length !== partCount(backup) || !files.every((file) => existsSync(file))) return undefined
      const whole = createHash('sha256')
      async function* inOrder() {
        for (const [at, file] of files.entries()) {
          const part = createHash('md5')
          for await (const bytes of createReadStream(file)) {
            part.update(bytes)
            whole.update(bytes)
            yield bytes
          }
          if (parts[at]?.etag !== `"${part.digest('hex')}"`) throw new Error('another part')
        }
      }
      try {
        await pipeline(Readable.from(inOrder()), createWriteStream(objectAt(backup.id), { mode: 0o600 }))
        if (whole.digest('hex') !== backup.sha256) throw new Error('another backup')
      } catch {
        rmSync(objectAt(backup.id), { force: true })
        return undefined
      }
      for (const file of files) rmSync(file)
      return backups.change(backup.id, { status: 'ready', completedAt: clock.now() })
    },
    download: (backup: Backup) => sign('GET', backup.id, backup.sizeBytes),
    remove,

    storage: {
      /** Whether an address was signed for this, and still holds. */
      allows(method: 'GET' | 'PUT', name: string, query: URLSearchParams) {
        const [size, expires] = [query.get('size'), Number(query.get('expires'))]
        const given = Buffer.from(query.get('signature') ?? '')
        const expected = Buffer.from(signature(`${method} ${name} ${size} ${expires}`))
        return expires > clock.now() && given.length === expected.length && timingSafeEqual(given, expected)
      },
      /** Answers its ETag; nothing when it has another length than was signed. */
      async put(name: string, bytes: AsyncIterable<Uint8Array>, size: number): Promise<string | undefined> {
        mkdirSync(folder, { recursive: true, mode: 0o700 })
        const digest = createHash('md5')
        async function* digested() {
          for await (const part of bytes) {
            digest.update(part)
            yield part
          }
        }
        await pipeline(Readable.from(digested()), createWriteStream(objectAt(name), { mode: 0o600 }))
        return statSync(objectAt(name)).size === size ? `"${digest.digest('hex')}"` : undefined
      },
      get(name: string) {
        const size = statSync(objectAt(name), { throwIfNoEntry: false })?.size
        return size === undefined ? undefined : { size, bytes: createReadStream(objectAt(name)) }
      },
    },
  }
}
export type Backups = ReturnType<typeof openBackups>
