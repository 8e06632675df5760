import { spawn } from 'node:child_process'
import { sessionBusAddress } from '../platform/linux/bus/bus.ts'
import { startOwnBus } from '../platform/linux/bus/own-bus.ts'
import { until } from '../test/support/app.ts'

const KEYRING_MS = 5_000

/**
 * Has notes shown, windows described for bots, and sign-ins kept in this home, where there is no desktop that would. Answers
 * what the app needs to find it.
 */
export async function ownDesktop(home: string, end: (run: () => unknown) => void): Promise<Record<string, string>> {
  if (sessionBusAddress(process.env)) return {}
  const { address, folder, connect } = await startOwnBus({ after: (run) => end(run as () => unknown) })
  const env = { DBUS_SESSION_BUS_ADDRESS: address, XDG_SESSION_TYPE: process.env.XDG_SESSION_TYPE ?? 'x11' }
  const run = (program: string, ...args: string[]) => {
    const child = spawn(program, args, {
      env: { ...process.env, ...env, XDG_DATA_HOME: `${home}/.local/share` },
      stdio: ['pipe', 'ignore', 'ignore'],
    })
    end(() => child.kill())
    return child
  }
  run('dunst').on('error', () => console.log('Notes can’t be shown here: dunst is not installed.'))
  run('/usr/libexec/at-spi-bus-launcher', '--launch-immediately').on('error', () =>
    console.log('Bots can’t use windows here: at-spi2-core is not installed.'),
  )
  const keyring = run('gnome-keyring-daemon', '-f', '--unlock', '--components=secrets', `--control-directory=${folder}`)
  keyring.on('error', () => {})
  keyring.stdin.on('error', () => {}).end('password')
  const bus = connect()
  // The app looks for it at its start.
  await until('the keyring', () => bus.taken('org.freedesktop.secrets'), KEYRING_MS).catch(() =>
    console.log('You can’t sign in to the hosted service here: gnome-keyring doesn’t start.'),
  )
  return env
}
