import type { AppWindow } from '../../../platform/windows.ts'
import { bringBack } from '../native/bring-back.ts'

/** Brings one living window forward: the focused one, else the first. */
export function activateExistingWindow(windows: readonly (AppWindow | undefined)[]): boolean {
  const living = windows.filter((window) => window?.alive()) as AppWindow[]
  const window = living.findLast((candidate) => candidate.state().focused) ?? living[0]
  if (!window) return false
  bringBack(window)
  return true
}
