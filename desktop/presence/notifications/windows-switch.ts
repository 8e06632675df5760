import { type CommandOutput, commandOutput } from '../../app/native/command-output.ts'
import type { Clock } from '../../ground/clock.ts'

const KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\PushNotifications'
const READ_MS = 3_000
/** How long one reading serves. */
const FRESH_MS = 30_000

/** Reads whether the person has turned off all notifications of Windows: true when they have, nothing when it can't be told. */
export function createWindowsSwitch({ clock, run = commandOutput }: { clock: Clock; run?: CommandOutput }) {
  let last: { readonly at: number; readonly off: Promise<boolean | undefined> } | undefined

  async function read() {
    const said = await run('reg', ['query', KEY, '/v', 'ToastEnabled'], READ_MS)
    const [, value] = /ToastEnabled\s+REG_DWORD\s+0x([0-9a-f]+)/i.exec(said) ?? []
    return value === undefined ? undefined : Number.parseInt(value, 16) === 0
  }

  return () => {
    if (!last || clock.now() - last.at > FRESH_MS) last = { at: clock.now(), off: read() }
    return last.off
  }
}
