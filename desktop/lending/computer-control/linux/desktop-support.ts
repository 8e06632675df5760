import { linuxSession, ubuntuDesktop } from '../../../ground/linux-session.ts'
import { isHyprlandSession, PLUGIN_REQUIRED, type PluginState } from './hyprland.ts'
import type { Why } from './reasons.ts'

const ON_UBUNTU = 'Sign out and choose Ubuntu on Xorg to use This computer.'
const ELSEWHERE =
  'Sign out and choose an Xorg session if your sign-in screen offers one; on a desktop without one, such as Fedora, use a cloud desktop instead.'

interface Unsupported extends Why {
  readonly compositor?: 'hyprland'
}

/** Why bots can't be let onto this desktop; nothing where they can. */
export function unsupportedDesktop(env: NodeJS.ProcessEnv, plugin: PluginState): Unsupported | undefined {
  const session = linuxSession('linux', env)
  if (session === 'x11') return undefined
  if (session !== 'wayland')
    return { reasonCode: 'headless-session', message: 'Local control needs an active Ubuntu Xorg desktop session.' }
  if (isHyprlandSession(env)) {
    if (plugin === 'active') return undefined
    return { reasonCode: 'linux-hyprland-plugin-required', message: PLUGIN_REQUIRED, compositor: 'hyprland' }
  }
  // Elsewhere bots would share the person's own pointer and keyboard.
  return {
    reasonCode: 'linux-wayland-seat-safety-blocked',
    message: `Local control is not available on Wayland yet. ${ubuntuDesktop(env) === false ? ELSEWHERE : ON_UBUNTU}`,
  }
}
