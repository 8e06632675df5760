import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { keepOldFile, replaceFile } from '../desktop/ground/json-file.ts'
import { TOKEN_PREFIXES } from '../desktop/ground/token-forms.ts'

/** How exact the time is that a device was last seen. Each note of it is a write. */
const SEEN_EVERY_MS = 60_000

export interface Device {
  readonly id: string
  readonly name: string
  readonly platform: string
  readonly pairedAt: number
  readonly lastSeenAt: number
  /** "local" keeps it out where it comes from anywhere. */
  readonly routes: 'any' | 'local'
  readonly cloudDesktop?: boolean
  readonly browserControl?: boolean
  /** What proves who it is is known to the device alone. */
  readonly tokenHash: string
}

const hashOf = (token: string) => createHash('sha256').update(token).digest('base64url')

export type Devices = ReturnType<typeof openDevices>

/** Those that were let in. Every change is on the disk before anybody hears of it. */
export function openDevices(path: string, now: () => number = Date.now) {
  let saved = load(path)
  let devices = saved?.devices ?? []

  function save(next: readonly Device[]) {
    // Nobody knows who is in it.
    if (!saved) throw new Error('the paired devices could not be read')
    replaceFile(path, JSON.stringify({ ...saved, devices: next }, null, 2))
    devices = next
  }
  const find = (id: string) => devices.find((device) => device.id === id)

  /** Whoever is let in begins a new list. The old one stays beside it. */
  function beginAnew() {
    saved = load(path)
    if (!saved) {
      keepOldFile(path, now())
      saved = { devices: [] }
    }
    devices = saved.devices
  }

  return {
    isUnreadable: () => !saved,
    find,
    all: () => devices.map(({ tokenHash: _, ...device }) => device),
    add({ name, platform }: Pick<Device, 'name' | 'platform'>) {
      if (!saved) beginAnew()
      const token = TOKEN_PREFIXES.companion + randomBytes(32).toString('base64url')
      const at = { pairedAt: now(), lastSeenAt: now() }
      const device: Device = { id: randomUUID(), name, platform, ...at, routes: 'any', tokenHash: hashOf(token) }
      save([...devices, device])
      return { device, token }
    },
    change(id: string, more: Partial<Device>) {
      save(devices.map((device) => (device.id === id ? { ...device, ...more } : device)))
    },
    remove(id: string) {
      save(devices.filter((device) => device.id !== id))
    },
    /** The device that has this token, which is seen by that. */
    of(token: string): Device | undefined {
      const hash = hashOf(token)
      const device = devices.find(({ tokenHash }) => tokenHash === hash)
      if (device && now() - device.lastSeenAt >= SEEN_EVERY_MS) {
        try {
          this.change(device.id, { lastSeenAt: now() })
        } catch {
          // A full disk keeps nobody out.
        }
      }
      return device
    },
  }
}

/** Nothing when there is a list that can't be read. */
function load(path: string): { readonly devices: readonly Device[] } | undefined {
  try {
    const saved = JSON.parse(readFileSync(path, 'utf8'))
    const isList = Array.isArray(saved?.devices) && saved.devices.every((device: unknown) => device instanceof Object)
    return isList ? saved : undefined
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? { devices: [] } : undefined
  }
}
