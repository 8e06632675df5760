import { resolve } from 'node:path'
import type { PortalClient } from '../portal/portal-client.ts'
import type { Scope } from './schedule.ts'

type Client = Pick<PortalClient, 'connection' | 'generation'>

/** For whom backups are made, and of which folder: the same for as long as one person signs in with one organization. */
export function scopeOf(client: Client, dataDir: string): Scope | undefined {
  const connection = client.connection()
  if (!connection) return undefined
  const { portalOrigin, organizationId, email } = connection
  const folder = resolve(dataDir)
  return {
    key: JSON.stringify([portalOrigin, organizationId, email, folder]),
    generation: client.generation(),
    adopts(key) {
      // An older app had the computer's own id in it, which is another one after each sign-in.
      const device = idIn(key)
      return device !== undefined && key === JSON.stringify([portalOrigin, organizationId, email, device, folder])
    },
  }
}

function idIn(key: string): string | undefined {
  try {
    const parts = JSON.parse(key)
    return Array.isArray(parts) && typeof parts[3] === 'string' ? parts[3] : undefined
  } catch {
    return undefined
  }
}
