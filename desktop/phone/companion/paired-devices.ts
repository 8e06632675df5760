import { homedir } from 'node:os'
import { join } from 'node:path'
import { isRecord } from '../../ground/forms.ts'
import { jsonFile, replaceFile } from '../../ground/json-file.ts'

/** A phone or a computer that may reach this one. All else in its record is the companion's own. */
export interface PairedDevice {
  readonly id?: unknown
  /** Milliseconds since 1970. */
  readonly lastSeenAt?: unknown
  /** When it last came over a connection that nobody in between can read. Older phone apps have none. */
  readonly e2eAt?: unknown
  /** "local" for one that may only come by the network at home or the tailnet. */
  readonly routes?: unknown
}

export type PairedDevices = ReturnType<typeof createPairedDevices>

/** The companion's own list of devices. It has it in memory while it runs: only before or after may anybody else write. */
export function createPairedDevices(path: string) {
  const file = jsonFile(path)

  function load(): Readonly<Record<string, unknown>> & { readonly devices: readonly unknown[] } {
    try {
      const saved = file.read()
      if (isRecord(saved) && Array.isArray(saved.devices)) return { ...saved, devices: saved.devices }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return { devices: [] }
    }
    throw new Error('the paired devices could not be read')
  }

  return {
    /** For a page, without what proves who they are. Nothing when the list can't be read. */
    read(): readonly PairedDevice[] | undefined {
      try {
        return load()
          .devices.filter(isRecord)
          .map(({ tokenHash: _, ...device }) => device)
      } catch {
        return undefined
      }
    },
    /** Answers whether it was there. */
    remove(id: string): boolean {
      const saved = load()
      const devices = saved.devices.filter((device) => !isRecord(device) || device.id !== id)
      if (devices.length === saved.devices.length) return false
      replaceFile(path, JSON.stringify({ ...saved, devices }, null, 2))
      return true
    },
  }
}

export const pairedDevicesFile = (env: NodeJS.ProcessEnv, home = homedir()) =>
  join(env.KIV_COMPANION_DIR || join(home, '.marlzelk-companion'), 'devices.json')
