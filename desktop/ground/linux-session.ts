type LinuxSession = 'wayland' | 'x11' | 'headless' | 'unknown'

/** What the desktop calls itself. */
export const desktopNames = ({ XDG_CURRENT_DESKTOP = '', XDG_SESSION_DESKTOP = '' }: NodeJS.ProcessEnv): string[] =>
  [XDG_CURRENT_DESKTOP, XDG_SESSION_DESKTOP].flatMap((names) => names.toLowerCase().split(':')).filter(Boolean)

/** Undefined when the desktop doesn't name itself. */
export function ubuntuDesktop(env: NodeJS.ProcessEnv): boolean | undefined {
  const names = desktopNames(env)
  return names.length > 0 ? names.includes('ubuntu') : undefined
}

/** A Wayland session may offer an X display too. Wayland wins, so that nothing goes around the system's own questions. */
export function linuxSession(platform: string, env: NodeJS.ProcessEnv): LinuxSession {
  if (platform !== 'linux') return 'unknown'
  const declared = env.XDG_SESSION_TYPE?.toLowerCase()
  if (declared === 'wayland' || env.WAYLAND_DISPLAY) return 'wayland'
  return declared === 'x11' || declared === 'xorg' || env.DISPLAY ? 'x11' : 'headless'
}
