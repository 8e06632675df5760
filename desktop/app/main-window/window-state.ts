import * as v from 'valibot'
import type { Box, Point, Size } from '../../../platform/geometry.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'

const DEFAULT_BOUNDS: Size = { width: 1040, height: 760 }
const MIN_BOUNDS: Size = { width: 840, height: 620 }
const SAVE_DELAY_MS = 250

const whole = v.pipe(v.number(), v.integer())
const length = v.pipe(whole, v.minValue(1))
const area = v.object({ x: whole, y: whole, width: length, height: length })
const windowState = v.object({ bounds: area, maximized: v.fallback(v.boolean(), false) })
type WindowState = v.InferOutput<typeof windowState>

/** What a stored value says of the window, if it says all of it. */
export function parseWindowState(stored: unknown): WindowState | undefined {
  const read = v.safeParse(windowState, stored)
  return read.success ? read.output : undefined
}

/** Where a new window goes: back to its place, wholly on a screen that is there now. The primary area comes first. */
export function resolveWindowState(
  state: WindowState | undefined,
  workAreas: readonly Box[],
  defaults: Size = DEFAULT_BOUNDS,
): { bounds: Size & Partial<Point>; maximized: boolean } {
  const areas = workAreas.filter((candidate) => v.is(area, candidate))
  const primary = areas[0]
  if (!primary) return { bounds: defaults, maximized: false }
  if (!state) return { bounds: cutTo(primary, defaults), maximized: false }

  const { bounds: saved, maximized } = state
  const target = areas.reduce((best, next) => (overlap(saved, next) > overlap(saved, best) ? next : best))
  const least = cutTo(target, MIN_BOUNDS)
  const size = cutTo(target, {
    width: Math.max(saved.width, least.width),
    height: Math.max(saved.height, least.height),
  })
  if (overlap(saved, target) === 0) return { bounds: centredIn(target, size), maximized }
  const x = between(target.x, saved.x, target.x + target.width - size.width)
  const y = between(target.y, saved.y, target.y + target.height - size.height)
  return { bounds: { x, y, ...size }, maximized }
}

/** The least size for a window made with these bounds. On a small screen a larger one would push it off the edge. */
export const leastSize = (bounds: Size): Size => cutTo(bounds, MIN_BOUNDS)

/** A box of this size in the middle of a screen's free area. */
export function centredIn(free: Box, size: Size): Box {
  return {
    x: free.x + Math.round((free.width - size.width) / 2),
    y: free.y + Math.round((free.height - size.height) / 2),
    ...size,
  }
}

/** Keeps the place of the main window from one launch to the next. */
export function createWindowStateFile({ file, log, clock = realClock }: { file: JsonFile; log: Log; clock?: Clock }) {
  const write = (window: AppWindow | undefined) => {
    if (!window?.alive()) return
    const { x, y, width, height } = window.box('normal')
    const state: WindowState = {
      // A scaled screen can have fractions of a point.
      bounds: { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) },
      maximized: window.state().maximised,
    }
    try {
      file.write(state)
    } catch (error) {
      log(`window state save failed: ${(error as Error).message}`)
    }
  }

  return {
    read(): WindowState | undefined {
      try {
        return parseWindowState(file.read())
      } catch {
        return undefined // Missing or damaged: the window opens like the first time.
      }
    },
    write,
    /** Saves the window's place as it changes, and tells its page whether it is maximised. */
    install(window: AppWindow) {
      /** Before it is shown for the first time, a window has neither its true place nor its size. */
      let wasShown = window.state().visible
      let cancel = () => {}
      const save = () => {
        cancel()
        if (wasShown) write(window)
      }
      const saveSoon = () => {
        cancel()
        cancel = clock.after(SAVE_DELAY_MS, save)
      }
      const resized = () => {
        window.page.send('window:maximized-changed', window.state().maximised)
        saveSoon()
      }
      window.on('show', () => {
        wasShown = true
      })
      window.on('placed', saveSoon)
      window.on('maximise', resized)
      window.on('restore', resized)
      window.on('close', save)
    },
  }
}

function cutTo(most: Size, size: Size): Size {
  return { width: Math.min(size.width, most.width), height: Math.min(size.height, most.height) }
}

function overlap(a: Box, b: Box): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
  return Math.max(width, 0) * Math.max(height, 0)
}

const between = (least: number, value: number, most: number) => Math.min(Math.max(value, least), most)
