import { englishText, type NativeText } from '../../../ground/words/native-text.ts'
import { driverBlocked } from '../../../pages/capabilities/driver-connection.ts'

/** What a bot elsewhere reads when it can't use this screen. Each names what the person can do here, and no path. */
export const SCREEN_LOCKED =
  "This computer's screen is locked, so its apps and screen cannot be seen or used. Unlock it and keep it unlocked while the bot works, then try again."
const MISSING =
  'Computer control could not start on this computer: its helper, cua-driver, is missing or blocked. Reinstall Marlzelk, then restart it.'
const NOT_ALLOWED =
  'Computer control needs permission on this computer: allow Accessibility and Screen Recording for Marlzelk in System Settings → Privacy & Security, then restart Marlzelk.'
const NOT_RUNNING =
  'Computer control is not running on this computer. Open Marlzelk on it, check that computer control is on in Settings, then try again.'

const PERMISSION = '(?:Accessibility|Screen Recording)'
const REQUIRED = new RegExp(`(${PERMISSION}(?: and ${PERMISSION})?) required\\b`, 'i')

/** For a driver that isn't there, or that the system won't run. */
export const helperMissing = (platform: string = process.platform, t: NativeText = englishText.t) =>
  platform === 'win32' ? t('native.screen.windowsHelperBlocked') : MISSING

/** Turns the driver's own reason, which may hold anything, into one that may leave this computer. */
export function cuaUnavailable(reason: unknown, platform?: string, t?: NativeText): string {
  const text = String(reason ?? '')
  if (driverBlocked(text)) return helperMissing(platform, t)
  return /accessibility|screen recording|permission/i.test(text) ? NOT_ALLOWED : NOT_RUNNING
}

/** What macOS has not allowed yet, in the order in which it asks. */
export function missingPermissions(reason: unknown): ('accessibility' | 'screen')[] {
  const named = (typeof reason === 'string' && REQUIRED.exec(reason)?.[1]?.toLowerCase()) || ''
  return [
    ...(named.includes('accessibility') ? (['accessibility'] as const) : []),
    ...(named.includes('screen recording') ? (['screen'] as const) : []),
  ]
}
