import type { NativeText } from '../../ground/words/native-text.ts'

const NAMES: Partial<Record<NodeJS.Platform, string>> = { darwin: 'Mac', win32: 'PC' }

/** How the person calls this computer. */
export const deviceName = (t: NativeText, platform = process.platform): string =>
  NAMES[platform] ?? t('native.lendTray.computer')
