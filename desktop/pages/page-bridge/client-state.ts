import type { BridgeWorld } from '../../../platform/hub.ts'
import { COMPANY_BACKUP_CLIENT_KEYS } from './shared-lists.ts'

declare const location: { readonly origin: string }
declare const localStorage: { getItem(key: string): string | null }

export const LARGEST_CLIENT_STATE = 2 * 1024 * 1024

/** Hands the main process what a company backup carries of this page, whenever it asks. */
export function answerClientState(shell: BridgeWorld, localOrigin: string | undefined) {
  shell.on('company-backups:collect-client-state', (request) => {
    const requestId = (request as { requestId?: unknown } | null)?.requestId
    if (typeof requestId !== 'string' || !/^[0-9a-f-]{36}$/.test(requestId)) return
    shell.tell('company-backups:client-state', { requestId, ...collectClientState(localOrigin) })
  })
}

export function collectClientState(localOrigin: string | undefined) {
  const unavailable = { unavailable: true }
  try {
    if (location.origin !== localOrigin) return unavailable
    const clientState: Record<string, string> = {}
    for (const key of COMPANY_BACKUP_CLIENT_KEYS) {
      const value = localStorage.getItem(key)
      if (value !== null) clientState[key] = value
    }
    const { length } = new TextEncoder().encode(JSON.stringify(clientState))
    return length > LARGEST_CLIENT_STATE ? unavailable : { clientState }
  } catch {
    return unavailable
  }
}
