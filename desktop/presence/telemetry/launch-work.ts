import type * as childProcess from 'node:child_process'
import { subscribe, unsubscribe } from 'node:diagnostics_channel'
import { syncBuiltinESMExports } from 'node:module'
import { CLOUD_ORIGIN, CLOUD_ZONES, RELEASES_HOST } from '../../ground/hosted-service.ts'

/** All names that a program can be kept under. What a person named, or where it lies, is never among them. */
const PROGRAMS = [
  ...['sysctl', 'ioreg', 'scutil', 'codesign', 'spctl', 'security', 'open', 'defaults', 'osascript', 'ps', 'lsof'],
  ...['launchctl', 'sw_vers', 'which', 'where', 'reg', 'wmic', 'powershell', 'cmd', 'tasklist', 'xdg-mime'],
  ...['xdg-settings', 'gsettings', 'dbus-send', 'loginctl', 'getent', 'id', 'cua-driver', 'cloudflared', 'tailscale'],
  ...['git', 'node', 'claude', 'codex', 'opencode', 'grok', 'gemini', 'pi', 'cursor-agent'],
]
const MOST_PROGRAMS = 200
const OWN_COMPUTER = ['127.0.0.1', 'localhost', '::1', '[::1]', '0.0.0.0']
const HOSTED = new URL(CLOUD_ORIGIN).hostname

type HostKind = 'accounts' | 'cloud' | 'updates' | 'other'

/** What a launch has paid for outside of this app's own code. */
interface LaunchWorkCounts {
  readonly children: readonly { readonly name: string; readonly ms: number }[]
  readonly net: Readonly<Partial<Record<HostKind, { readonly n: number; readonly ms: number }>>>
}

/** The name that a started program is kept under. Of a whole command line for a shell, the first word counts. */
export function programName(command: unknown, { shell = false } = {}): string {
  if (typeof command !== 'string') return 'other'
  const program = shell ? (command.trim().split(/\s+/)[0] ?? '') : command
  const file = program.split(/[\\/]/).at(-1) ?? ''
  const name = file.toLowerCase().replace(/\.(exe|cmd|bat|sh|js|mjs|ts)$/, '')
  return PROGRAMS.includes(name) ? name : 'other'
}

/** All that is kept of an address. Nothing of one at this computer. */
export function hostKind(address: string): HostKind | undefined {
  const host = URL.parse(address)?.hostname.toLowerCase() ?? ''
  if (OWN_COMPUTER.includes(host)) return undefined
  const isBelow = (zone: string) => host.endsWith(`.${zone}`)
  if (host === RELEASES_HOST || isBelow(RELEASES_HOST)) return 'updates'
  if (host === HOSTED) return 'accounts'
  return [HOSTED, ...CLOUD_ZONES].some(isBelow) ? 'cloud' : 'other'
}

/** Counts the programs that this process starts and its requests to other computers, until it is told to end. */
export function watchLaunchWork(now = () => performance.now()) {
  const children: { name: string; ms: number }[] = []
  const net = new Map<HostKind, { n: number; ms: number }>()
  const asked = new WeakMap<object, number>()
  const ends: (() => void)[] = []

  function child(name: string, began: number) {
    if (ends.length && children.length < MOST_PROGRAMS) children.push({ name, ms: Math.round(now() - began) })
  }

  /** Node.js tells of each start and each request itself, whoever makes it. */
  function hear<Message>(channel: string, run: (message: Message) => void) {
    const heard = (message: unknown) => run(message as Message)
    subscribe(channel, heard)
    ends.push(() => unsubscribe(channel, heard))
  }
  hear<{ process: childProcess.ChildProcess; options: childProcess.SpawnOptions }>(
    'tracing:child_process.spawn:start',
    ({ process: started, options }) => {
      const shell = Boolean(options.shell)
      const name = programName(shell ? started.spawnargs.at(-1) : started.spawnfile, { shell })
      const began = now()
      started.once('exit', () => child(name, began))
    },
  )
  hear<{ request: object }>('undici:request:create', ({ request }) => void asked.set(request, now()))
  for (const end of ['headers', 'error'])
    hear<{ request: { origin?: unknown } }>(`undici:request:${end}`, ({ request }) => {
      const began = asked.get(request)
      const kind = hostKind(String(request.origin))
      if (began === undefined || !kind) return
      asked.delete(request)
      const { n, ms } = net.get(kind) ?? { n: 0, ms: 0 }
      net.set(kind, { n: n + 1, ms: ms + now() - began })
    })

  // Of starts that hold everything up it says nothing. `exec…` and `spawnSync` don't call each other by these names.
  const starters = process.getBuiltinModule('node:child_process') as unknown as Record<string, Starter>
  for (const way of ['spawnSync', 'execFileSync', 'execSync']) {
    const plain = starters[way] as Starter
    const counted: Starter = (command, ...how) => {
      const began = now()
      try {
        return plain(command, ...how)
      } finally {
        child(programName(command, { shell: way === 'execSync' }), began)
      }
    }
    starters[way] = counted
    ends.push(() => {
      if (starters[way] === counted) starters[way] = plain
    })
  }
  syncBuiltinESMExports()

  return {
    counts: (): LaunchWorkCounts => ({
      children: [...children],
      net: Object.fromEntries([...net].map(([kind, { n, ms }]) => [kind, { n, ms: Math.round(ms) }])),
    }),
    end() {
      for (const end of ends.splice(0)) end()
      syncBuiltinESMExports()
    },
  }
}
export type LaunchWork = ReturnType<typeof watchLaunchWork>

type Starter = (command: unknown, ...how: unknown[]) => unknown
