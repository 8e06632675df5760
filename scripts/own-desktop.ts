import { spawn } from 'node:child_process'
import { sessionBusAddress } from '../platform/linux/bus/bus.ts'
import { startOwnBus } from '../platform/linux/bus/own-bus.ts'

/** Has notes shown, and windows described for bots, where there is no desktop that would. Answers what the app needs to find it. */
export async function ownDesktop(end: (run: () => unknown) => void): Promise<Record<string, string>> {
  if (sessionBusAddress(process.env)) return {}
  const { address } = await startOwnBus({ after: (run) => end(run as () => unknown) })
  const env = { DBUS_SESSION_BUS_ADDRESS: address, XDG_SESSION_TYPE: process.env.XDG_SESSION_TYPE ?? 'x11' }
  const run = (program: string, ...args: string[]) => {
    const child = spawn(program, args, { env: { ...process.env, ...env }, stdio: 'ignore' })
    end(() => child.kill())
    return child
  }
  run('dunst').on('error', () => console.log('Notes can’t be shown here: dunst is not installed.'))
  run('/usr/libexec/at-spi-bus-launcher', '--launch-immediately').on('error', () =>
    console.log('Bots can’t use windows here: at-spi2-core is not installed.'),
  )
  return env
}
