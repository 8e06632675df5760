import { existsSync } from 'node:fs'
import type { Life } from '../../../platform/life.ts'

const DISABLED = 'disable-features'
const NVIDIA_SIGNS = ['/proc/driver/nvidia/version', '/sys/module/nvidia']

/** The list of the engine's features to turn off; undefined where it stays as it is. */
function disabledChromiumFeatures(platform: NodeJS.Platform, current = ''): string | undefined {
  if (platform !== 'win32') return undefined
  // With two monitors, Windows 11 can take a window for covered for good, which then never paints again.
  const names = [...current.split(',').map((name) => name.trim()), 'CalculateNativeWinOcclusion']
  return [...new Set(names.filter(Boolean))].join(',')
}

interface Computer {
  readonly env?: NodeJS.ProcessEnv
  readonly exists?: (path: string) => boolean
}

/**
 * With NVIDIA's driver the engine's GPU process crashes and leaves an unseen window that takes every click. Elsewhere
 * the GPU stays on: without it each animation costs a processor core.
 */
function linuxDisablesGpu({ env = process.env, exists = existsSync }: Computer = {}): boolean {
  if (env.KIV_LINUX_GPU === 'off') return true
  if (env.KIV_LINUX_GPU === 'on') return false
  return NVIDIA_SIGNS.some(exists)
}

/** Keeps the engine from the compositor's colour management, which refuses what it asks for. */
function disableWaylandColorManager(switches: Life['switches']) {
  const current = switches.read(DISABLED)
  switches.set(DISABLED, [...(current ? [current] : []), 'WaylandWpColorManagerV1'].join(','))
}

/** Chooses the engine's ways to the screen, before the app is ready. Answers whether the processor draws the pages. */
export function setGraphicsSwitches({
  life: { switches, args },
  platform = process.platform,
  ...computer
}: Computer & { life: Life; platform?: NodeJS.Platform }): boolean {
  const disabled = disabledChromiumFeatures(platform, switches.read(DISABLED))
  if (disabled) switches.set(DISABLED, disabled)
  if (platform !== 'linux') return false
  disableWaylandColorManager(switches)
  const software = args.includes('--disable-gpu') || linuxDisablesGpu(computer)
  if (software) switches.set('disable-gpu')
  return software
}
