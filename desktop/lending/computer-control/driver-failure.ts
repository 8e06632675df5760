import { isRecord } from '../../ground/forms.ts'

/** An error of the driver's library in one line. Its message names only its kind, and what the system said lies beside it. */
export function driverFailure(error: unknown): string {
  const { tag, inner, message } = Object(error)
  if (typeof tag !== 'string' || !isRecord(inner)) return String(message || error)
  const details = Object.entries(inner).filter(([, value]) => value !== undefined && value !== null)
  return details.length ? `${tag}: ${details.map(([name, value]) => `${name} ${value}`).join('; ')}` : tag
}
