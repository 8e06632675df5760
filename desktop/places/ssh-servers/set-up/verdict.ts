import type { Facts } from './script-lines.ts'
import type { Platform } from './scripts.ts'
import type { Keeper } from './service-files.ts'

const MIN_FREE_MB = 1_024

const SYSTEMS: Readonly<Record<string, string>> = { Linux: 'linux', Darwin: 'darwin' }
const PROCESSORS: Readonly<Record<string, string>> = { x86_64: 'x64', amd64: 'x64', aarch64: 'arm64', arm64: 'arm64' }

const isLinux = (facts: Facts) => facts.get('os') === 'Linux'

/** Why nothing can be installed there. The first that holds counts. */
const BLOCKERS = [
  ['os', (facts) => !SYSTEMS[facts.get('os') ?? '']],
  ['arch', (facts) => !nodePlatform(facts)],
  ['musl', (facts) => isLinux(facts) && facts.get('libc') === 'musl'],
  ['home', (facts) => !/^\/[^\n]+$/.test(facts.get('home') ?? '')],
  ['noexec', (facts) => facts.get('exec') === 'no'],
  ['disk', hasNoRoom],
  ['fetch', (facts) => facts.get('fetch') === 'none'],
  ['tools', (facts) => facts.get('tar') === 'no' || facts.get('sha') === 'none'],
  ['systemd', (facts) => isLinux(facts) && facts.get('systemd_user') !== 'yes'],
] as const satisfies readonly (readonly [string, (facts: Facts) => boolean])[]

export type Verdict =
  | {
      readonly ok: true
      readonly platform: Platform
      readonly keep: Keeper
      /** "linger": the server ends when the person signs out there. */
      readonly notes: readonly ('linger' | 'tailscale')[]
    }
  | { readonly ok: false; readonly blocker: (typeof BLOCKERS)[number][0] }

/** Whether the server can live on a machine, by what the look at it found. */
export function preflightVerdict(facts: Facts): Verdict {
  const blocker = BLOCKERS.find(([, holds]) => holds(facts))?.[0]
  const platform = nodePlatform(facts)
  if (blocker || !platform) return { ok: false, blocker: blocker ?? 'arch' }
  return {
    ok: true,
    platform,
    keep: isLinux(facts) ? 'systemd' : 'launchd',
    notes: [
      ...(isLinux(facts) && facts.get('linger') !== 'yes' ? (['linger'] as const) : []),
      ...(facts.get('tailscale') === 'yes' ? (['tailscale'] as const) : []),
    ],
  }
}

function nodePlatform(facts: Facts): Platform | undefined {
  const [system, processor] = [SYSTEMS[facts.get('os') ?? ''], PROCESSORS[facts.get('arch') ?? '']]
  return system && processor ? (`${system}-${processor}` as Platform) : undefined
}

/** An update needs half the room. Nobody is refused for want of a number. */
function hasNoRoom(facts: Facts): boolean {
  const free = Number(facts.get('disk_mb') ?? Number.NaN)
  const reclaimed = Number(facts.get('reclaim_mb')) || 0
  const isUpdate = (facts.get('installed') ?? 'none') !== 'none'
  return free + Math.max(0, reclaimed) < (isUpdate ? MIN_FREE_MB / 2 : MIN_FREE_MB)
}
