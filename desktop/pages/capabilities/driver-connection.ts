import * as v from 'valibot'

/** What the computer-use driver says of itself. Every field may be missing. */
export interface CuaConnection {
  readonly mode?: string
  readonly status?: string
  readonly socketPath?: unknown
  readonly mcpCommand?: unknown
  readonly mcpArgs?: unknown
  readonly mcpEnv?: unknown
  readonly schemaVersion?: number
  readonly platform?: string
  readonly enabled?: boolean
  readonly session?: unknown
  readonly compositor?: unknown
  readonly reason?: unknown
  readonly reasonCode?: string
  readonly message?: unknown
  readonly driver?: { readonly path?: unknown; readonly version?: unknown; readonly source?: unknown }
}

const reachable = v.object({
  status: v.optional(v.literal('ready')),
  socketPath: v.pipe(v.string(), v.minLength(1)),
  mcpCommand: v.pipe(v.string(), v.regex(/\S/)),
  mcpArgs: v.pipe(
    v.array(v.string()),
    v.check(([first]) => first === 'mcp'),
  ),
  mcpEnv: v.pipe(
    v.record(v.string(), v.string()),
    v.check((env) => !Array.isArray(env)),
  ),
})
const supervised = v.variant('mode', [
  v.object({ mode: v.literal('linux-x11-supervised'), session: v.literal('x11') }),
  v.object({
    mode: v.literal('linux-wayland-hyprland-supervised'),
    session: v.literal('wayland'),
    compositor: v.literal('hyprland'),
  }),
])
const ready = {
  darwin: v.intersect([reachable, v.object({ mode: v.picklist(['embedded', 'standalone']) })]),
  win32: v.intersect([reachable, v.object({ mode: v.literal('embedded') })]),
  linux: v.intersect([
    v.object({
      schemaVersion: v.literal(1),
      platform: v.literal('linux'),
      enabled: v.literal(true),
      status: v.literal('ready'),
    }),
    supervised,
  ]),
}

/** Whether bots can see and drive this computer through the driver now. */
export const localComputerReady = (platform: string, connection: CuaConnection | undefined) =>
  Object.hasOwn(ready, platform) && v.is(ready[platform as keyof typeof ready], connection)

export const connectionEnabled = (platform: string, connection: CuaConnection | undefined) =>
  platform === 'linux' ? connection?.enabled === true : localComputerReady(platform, connection)

/** The driver is gone, the system denied it, or the system's security found it unsafe. */
export const driverBlocked = (reason: unknown) =>
  /binary not found|is missing|ENOENT|EPERM|EACCES|access is denied|virus|os error (2|5|225)\b/i.test(
    typeof reason === 'string' ? reason : '',
  )
