import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import * as v from 'valibot'
import { realClock } from '../../../ground/clock.ts'
import { desktopNames } from '../../../ground/linux-session.ts'

/** By their full paths: a program of the same name elsewhere could say anything. */
export const SYSTEM_PROGRAMS = {
  hyprctl: '/usr/bin/hyprctl',
  pacman: '/usr/bin/pacman',
  driver: '/usr/bin/cua-driver',
} as const
export type SystemPrograms = Readonly<Record<keyof typeof SYSTEM_PROGRAMS, string>>

const DRIVER_PACKAGE = 'cua-driver-bin'
const LIMIT_MS = 2_000
const MAX_OUTPUT = 64 * 1024
const GUIDE = 'https://cloud.marlzelk.example/help/omarchy'

export const PLUGIN_REQUIRED =
  'To use This computer on Omarchy, install and enable cua-hyprland-plugin, reload Hyprland, then try again ' +
  `(Cua's Omarchy guide: ${GUIDE}).`

export type PluginState = 'active' | 'inactive'

const activePlugin = v.pipe(
  v.string(),
  v.parseJson(),
  v.object({
    name: v.literal('cua-hyprland-plugin'),
    state: v.literal('input_v3_candidate'),
    configured: v.literal(true),
    abi: v.object({ match: v.literal(true) }),
    transport: v.object({ ready: v.literal(true) }),
    input: v.object({
      transport_ready: v.literal(true),
      test_only: v.optional(v.custom((value) => value !== true)),
      protocol: v.pipe(v.number(), v.integer(), v.minValue(3)),
    }),
  }),
)

export const isHyprlandSession = (env: NodeJS.ProcessEnv) =>
  /^[A-Za-z0-9_.-]{1,200}$/.test(env.HYPRLAND_INSTANCE_SIGNATURE ?? '') && desktopNames(env).includes('hyprland')

/** Whether the compositor gives bots devices of their own, apart from the person's. It can stop doing so at any time. */
export async function probeHyprlandPlugin(
  env: NodeJS.ProcessEnv,
  { hyprctl }: Pick<SystemPrograms, 'hyprctl'> = SYSTEM_PROGRAMS,
): Promise<PluginState> {
  if (!isHyprlandSession(env) || !existsSync(hyprctl)) return 'inactive'
  const told = await outputOf(hyprctl, ['-j', 'cua:status'], { ...env, LANG: 'C', LC_ALL: 'C' })
  return v.is(activePlugin, told) ? 'active' : 'inactive'
}

/** The version of the package that a file belongs to, if that is the driver's. */
export async function driverPackageVersion(
  file: string,
  { pacman }: Pick<SystemPrograms, 'pacman'> = SYSTEM_PROGRAMS,
): Promise<string | undefined> {
  if (!file.startsWith('/') || !existsSync(pacman) || !existsSync(file)) return undefined
  const told = await outputOf(pacman, ['-Qo', file], { PATH: '/usr/bin:/bin', LANG: 'C', LC_ALL: 'C' })
  const start = `${file} is owned by ${DRIVER_PACKAGE} `
  const line = told?.trim() ?? ''
  return line.startsWith(start) && /^\S+$/.test(line.slice(start.length)) ? line.slice(start.length) : undefined
}

/** What a program of the system says; nothing when it fails, says too much or takes too long. */
function outputOf(program: string, args: readonly string[], env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const { promise, resolve } = Promise.withResolvers<string | undefined>()
  const child = spawn(program, args, { env, stdio: ['ignore', 'pipe', 'ignore'] })
  const giveUp = () => {
    resolve(undefined)
    child.kill('SIGKILL')
    child.stdout.destroy()
  }
  const callOff = realClock.after(LIMIT_MS, giveUp)
  let text = ''
  child.stdout.setEncoding('utf8').on('data', (part: string) => {
    text += part
    if (text.length > MAX_OUTPUT) giveUp()
  })
  child.on('error', () => resolve(undefined))
  child.on('close', (code) => {
    callOff()
    resolve(code === 0 ? text : undefined)
  })
  return promise
}
