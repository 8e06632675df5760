import { englishText, type NativeText } from '../../../ground/words/native-text.ts'
import type { ScreenReason, ScreenStatus } from './screen-status.ts'

/** How the person knows this computer. */
export type DeviceWord = 'Mac' | 'PC' | 'computer'

const WORDS: Partial<Record<NodeJS.Platform, DeviceWord>> = { darwin: 'Mac', win32: 'PC' }
export const deviceWord = (platform = process.platform): DeviceWord => WORDS[platform] ?? 'computer'

/** What a bot of one of the person's Clouds wants here, and can't have now. */
interface ScreenAsk {
  readonly bot: string
  readonly need: 'screen' | 'folders' | 'terminal'
  readonly reason: ScreenReason | 'paused' | 'terminal-off'
  /** In the bot's own words. */
  readonly why?: string | undefined
}

const LINES: Partial<Record<ScreenReason, string>> = {
  starting: 'native.screen.starting',
  permissions: 'native.screen.permissions',
  blocked: 'native.screen.blocked',
  off: 'native.screen.off',
  unsupported: 'native.screen.unsupported',
}
const WANTS: Readonly<Record<string, string>> = {
  folders: 'native.screen.wantFiles',
  terminal: 'native.screen.wantTerminal',
}
const ASK_REASONS: Readonly<Record<string, string>> = {
  paused: 'native.screen.paused',
  'terminal-off': 'native.screen.terminalOff',
  permissions: 'native.screen.allowMac',
}
const FIXABLE = ['paused', 'permissions', 'blocked', 'off', 'not-running', 'terminal-off']

export const namedDevice = (device: DeviceWord, t: NativeText = englishText.t): string =>
  device === 'computer' ? t('native.lendTray.computer') : device

/** Why apps and screen can't be lent, as a line without a full stop. */
export function screenLine(
  status: Pick<ScreenStatus, 'ready' | 'reason' | 'message'> | undefined,
  device: DeviceWord,
  t: NativeText = englishText.t,
): string | null {
  if (!status || status.ready) return null
  const { reason, message } = status
  if (reason === 'unsupported' && message) return message.replace(/\.$/, '')
  if (reason === 'blocked' && device === 'PC') return t('native.screen.blockedWindows')
  return t((reason && LINES[reason]) || 'native.screen.notRunning', { device: namedDevice(device, t) })
}

/** What a button says that would mend it. */
export function screenFixLabel(
  status: Pick<ScreenStatus, 'ready' | 'reason' | 'fix'> | undefined,
  t: NativeText = englishText.t,
): string | null {
  if (!status?.fix || status.ready) return null
  if (status.fix === 'allow') return t('native.screen.allow')
  return t(status.reason === 'off' ? 'native.screen.turnOn' : 'computer.windows.start')
}

/** The question to the person when a bot elsewhere wants something of this computer. */
export function askPromptWords(
  { bot, need, reason, why = '' }: ScreenAsk,
  { cloud, device, t = englishText.t }: { cloud: string; device: DeviceWord; t?: NativeText },
) {
  const named = { device: namedDevice(device, t) }
  const want = t(WANTS[need] ?? 'native.screen.wantScreen', named)
  const key = ASK_REASONS[reason]
  const line = key ? t(key, named) : `${screenLine({ ready: false, reason: reason as ScreenReason }, device, t)}.`
  return {
    message: t('native.screen.askTitle', { bot, cloud, want }),
    detail: why.trim() ? `“${why.trim()}”\n\n${line}` : line,
    buttons: [t('mcp.turnOn'), t('native.dialog.share.notNow')],
  }
}

/** Whether the person can mend it here with one click. */
export const fixableHere = (reason: string): boolean => FIXABLE.includes(reason)
