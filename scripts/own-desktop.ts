import { spawn } from 'node:child_process'
import { sessionBusAddress } from '../platform/linux/bus/bus.ts'
import { startOwnBus } from '../platform/linux/bus/own-bus.ts'

/** Has notes shown where there is no desktop that would. Answers what the app needs to find it. */
export async function ownDesktop(end: (run: () => unknown) => void): Promise<Record<string, string>> {
  if (sessionBusAddress(process.env)) return {}
  const { address } = await startOwnBus({ after: (run) => end(run as () => unknown) })
  const env = { DBUS_SESSION_BUS_ADDRESS: address }
  const dunst = spawn('dunst', { env: { ...process.env, ...env }, stdio: 'ignore' })
  dunst.on('error', () => console.log('Notes can’t be shown here: dunst is not installed.'))
  end(() => dunst.kill())
  return env
}
