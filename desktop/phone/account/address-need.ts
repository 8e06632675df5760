import * as v from 'valibot'
import { cleaner, isRecord } from '../../ground/forms.ts'

const UNUSED_MS = 30 * 86_400_000

/** Whether phones need the secure address. "unused": those that could use it have been away for long. Null: can't tell. */
export type AddressNeed = boolean | 'unused' | null

const device = v.object({
  id: v.fallback(v.string(), ''),
  lastSeenAt: v.optional(v.unknown()),
  /** When it first came by the relay, which needs no address. */
  e2eAt: v.optional(v.unknown()),
})
const readDevices = cleaner(v.array(device))

/** Reads it off the phone link's state. Only a list of devices that is there and whole can say no. */
export function managedEndpointNeed(state: unknown, now: number): AddressNeed {
  if (!isRecord(state) || state.enabled !== true || state.error) return null
  const devices = state.devicesUnreadable === true ? undefined : readDevices(state.devices)
  if (!devices) return null
  const hasRelay = isRecord(state.e2e) && state.e2e.enabled === true
  if (state.pairing && !hasRelay) return true
  const counted = hasRelay ? devices.filter(({ e2eAt }) => !Number.isInteger(e2eAt)) : devices
  if (!counted.length) return false
  const connected = Array.isArray(state.connectedDeviceIds) ? state.connectedDeviceIds : []
  const isUsed = counted.some(({ id, lastSeenAt: seen }) => {
    const isAway = typeof seen === 'number' && Number.isFinite(seen) && seen > 0 && now - seen > UNUSED_MS
    return connected.includes(id) || !isAway
  })
  return isUsed || 'unused'
}
