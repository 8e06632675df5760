import { homedir } from 'node:os'
import { desktopNames } from '../../../ground/linux-session.ts'
import { reasonOf } from '../../../ground/steps.ts'
import {
  CERTIFIED_DRIVER_VERSION,
  type CheckedDriver,
  checkDriver,
  isCompatibleVersion,
  type Session,
} from './check-driver.ts'
import { discoverDriver, discoverSystemDriver } from './discover-driver.ts'
import { isHyprlandSession, PLUGIN_REQUIRED, probeHyprlandPlugin, SYSTEM_PROGRAMS } from './hyprland.ts'
import { type GroupProof, privatePrimaryGroup, proofFor, thisPerson } from './private-group.ts'
import { Trouble } from './reasons.ts'
import { type RunDriver, runDriver } from './run-driver.ts'
import { driverEnvironment, WAYLAND_DRIVER } from './session-environment.ts'
import { type Refusal, refuse, validateDriver } from './validate-driver.ts'

export type Compositor = 'hyprland' | 'gnome-mutter'

export interface Inspection extends CheckedDriver {
  readonly session: Session
  readonly compositor?: Compositor
  readonly commandEnv: Record<string, string>
  readonly packageVersion?: string
}

interface Inspecting {
  readonly env: NodeJS.ProcessEnv
  /** The driver that comes with the app. */
  readonly bundled?: string | undefined
  readonly platform?: string
  readonly architecture?: string
  readonly home?: string
  readonly run?: RunDriver
  readonly programs?: Parameters<typeof discoverSystemDriver>[0]['programs']
  readonly person?: ReturnType<typeof thisPerson>
  readonly fetchProof?: () => Promise<GroupProof>
}

/** Which desktop runs here, and which driver may drive it. Everything is looked at anew each time. */
export async function inspectDriver({
  env,
  bundled,
  platform = process.platform,
  architecture = process.arch,
  home = homedir(),
  run = runDriver,
  programs = SYSTEM_PROGRAMS,
  person = thisPerson(),
  fetchProof = () => privatePrimaryGroup(person),
}: Inspecting): Promise<Inspection | Refusal> {
  if (platform !== 'linux') return refuse('platform')
  if (architecture !== 'x64') return refuse('architecture')
  const desktop = await desktopOf(env, () => probeHyprlandPlugin(env, programs))
  if ('status' in desktop) return desktop
  const { session, compositor } = desktop
  const commandEnv = driverEnvironment(env, session === 'wayland' ? WAYLAND_DRIVER : {})
  const here = { session, ...(compositor && { compositor }), commandEnv }

  const validateWith = (proof: () => GroupProof) => (candidate: string) => validateDriver(candidate, { person, proof })
  const discover = (proof: () => GroupProof) => discoverDriver({ env, home, bundled, validate: validateWith(proof) })

  if (compositor === 'hyprland' && !env.CUA_DRIVER_PATH) {
    const own = await systemDriver().catch(() => undefined)
    if (own) return { ...own, ...here }
  }
  const found = discover(await proofFor(discover, fetchProof))
  if (found.status !== 'found') return found
  try {
    const accepts = (version: string) => version === CERTIFIED_DRIVER_VERSION
    const checked = await checkDriver({ found, session, env: commandEnv, run, accepts })
    return checked.status === 'ready' ? { ...checked, ...here } : checked
  } catch (error) {
    const { path, source } = found
    const { code = 'diagnostics-failed', details = {} } = error instanceof Trouble ? error : {}
    return { status: 'unavailable', reasonCode: code, message: reasonOf(error), path, source, ...details }
  }

  /** Nothing unless all of it fits: then the app's own is tried. */
  async function systemDriver() {
    const proof = await proofFor((asked) => validateWith(asked)(programs.driver), fetchProof)
    const found = await discoverSystemDriver({ validate: validateWith(proof), programs })
    if (found.status !== 'found') return undefined
    const checked = await checkDriver({ found, session, env: commandEnv, run, accepts: isCompatibleVersion })
    const { packageVersion = '' } = found
    const isNamed = checked.driverVersion === packageVersion.replace(/^\d+:/, '').replace(/-.*$/, '')
    return checked.status === 'ready' && isNamed ? { ...checked, packageVersion } : undefined
  }
}

/** Stricter than what pages are told of the session: a display alone is no desktop that a person sits at. */
async function desktopOf(
  env: NodeJS.ProcessEnv,
  plugin: () => Promise<string>,
): Promise<{ session: Session; compositor?: Compositor } | Refusal> {
  const declared = env.XDG_SESSION_TYPE?.toLowerCase()
  if (declared !== 'wayland' && !env.WAYLAND_DISPLAY) {
    if (declared !== 'x11' && declared !== 'xorg') return refuse('session')
    return env.DISPLAY ? { session: 'x11' } : refuse('display')
  }
  const isHyprland = isHyprlandSession(env)
  if (!isHyprland && !desktopNames(env).includes('gnome')) return refuse('compositor')
  if (!env.WAYLAND_DISPLAY || !env.DBUS_SESSION_BUS_ADDRESS)
    return refuse(isHyprland ? 'hyprlandSession' : 'gnomeSession')
  if (!isHyprland) return { session: 'wayland', compositor: 'gnome-mutter' }
  if ((await plugin()) === 'active') return { session: 'wayland', compositor: 'hyprland' }
  return {
    status: 'unavailable',
    reasonCode: 'linux-hyprland-plugin-required',
    message: PLUGIN_REQUIRED,
    compositor: 'hyprland',
  }
}
