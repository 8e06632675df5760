import type { Box, Point } from '../../geometry.ts'
import type { Display as Screen } from '../../windows.ts'
import type { Display } from './display.ts'

interface RandrExtension {
  SelectInput(window: number, mask: number): void
  GetScreenResourcesCurrent(window: number, done: Done<{ config_timestamp: number; outputs: number[] }>): void
  GetOutputPrimary(window: number, done: Done<number>): void
  GetOutputInfo(output: number, time: number, done: Done<{ crtc: number; name: string }>): void
  GetCrtcInfo(crtc: number, time: number, done: Done<Box>): void
}
type Done<Answer> = (error: Error | null, answer: Answer) => unknown

export interface Screens {
  /** The primary one first. Never empty. */
  all(): Screen[]
  /** Pixels for each point, on all screens alike. The engine has to be told. */
  readonly scale: number
  pointer(): Promise<Point>
}

const screenChange = 1
const usualDpi = 96

/** Knows the monitors and what panels leave free on them, kept current by events. */
export async function watchScreens({ display }: { display: Display }): Promise<Screens> {
  const { X, root, atoms, ask } = display
  const randr = await display.extension<RandrExtension>('randr')
  const scale = scaleFrom((await display.property(root, X.atoms.RESOURCE_MANAGER))?.toString() ?? '')
  let screens: Screen[] = []

  randr?.SelectInput(root, screenChange)
  display.onAny(({ name, wid, atom }) => {
    const panelsMoved = name === 'PropertyNotify' && wid === root && atom === atoms._NET_WORKAREA
    if (panelsMoved || name === 'RRScreenChangeNotify') read()
  })
  await read()

  return {
    scale,
    all: () => screens,
    pointer: () =>
      ask<{ rootX: number; rootY: number }>((done) => X.QueryPointer(root, done)).then(({ rootX, rootY }) => ({
        x: Math.round(rootX / scale),
        y: Math.round(rootY / scale),
      })),
  }

  async function read() {
    const monitors = randr ? await readMonitors(randr).catch(() => []) : []
    if (!monitors.length) {
      const { width, height } = await ask<Box>((done) => X.GetGeometry(root, done as never))
      monitors.push({ id: 'screen', box: { x: 0, y: 0, width, height } })
    }
    const area = await workArea()
    screens = monitors.map(({ id, box }) => ({
      id,
      box: inPoints(box),
      workArea: inPoints((area && common(area, box)) ?? box),
      scale,
    }))
  }

  async function readMonitors(from: RandrExtension) {
    const { outputs, config_timestamp: time } = await ask<{ config_timestamp: number; outputs: number[] }>((done) =>
      from.GetScreenResourcesCurrent(root, done),
    )
    const primary = await ask<number>((done) => from.GetOutputPrimary(root, done))
    const lit = await Promise.all(
      outputs.map(async (output) => {
        const { crtc, name } = await ask<{ crtc: number; name: string }>((done) =>
          from.GetOutputInfo(output, time, done),
        )
        const box = crtc ? await ask<Box>((done) => from.GetCrtcInfo(crtc, time, done)) : undefined
        return box?.width ? [{ id: name, box, first: output === primary }] : []
      }),
    )
    return lit.flat().sort((a, b) => Number(b.first) - Number(a.first)) as { id: string; box: Box }[]
  }

  /** One rectangle over all monitors for each workspace; the current one counts. */
  async function workArea(): Promise<Box | undefined> {
    const areas = await display.property(root, atoms._NET_WORKAREA)
    const workspace = (await display.property(root, atoms._NET_CURRENT_DESKTOP))?.readUInt32LE() ?? 0
    const at = areas && areas.length >= workspace * 16 + 16 ? workspace * 16 : 0
    if (!areas || areas.length < 16) return undefined
    const [x = 0, y = 0, width = 0, height = 0] = [0, 4, 8, 12].map((offset) => areas.readUInt32LE(at + offset))
    return { x, y, width, height }
  }

  function inPoints({ x, y, width, height }: Box): Box {
    const part = (value: number) => Math.round(value / scale)
    return { x: part(x), y: part(y), width: part(width), height: part(height) }
  }
}

/** The display that shows the point; the primary one when none does. */
export function displayAt(displays: readonly Screen[], { x, y }: Point): Screen {
  const holds = ({ box }: Screen) => x >= box.x && y >= box.y && x < box.x + box.width && y < box.y + box.height
  return (displays.find(holds) ?? displays[0]) as Screen
}

/** The desktop's text resolution, which is how X desktops say that everything should be larger. */
function scaleFrom(resources: string): number {
  const dpi = Number(/^Xft\.dpi:\s*([\d.]+)/m.exec(resources)?.[1] ?? usualDpi)
  return Math.min(4, Math.max(1, Math.round((dpi / usualDpi) * 4) / 4)) || 1
}

function common(a: Box, b: Box): Box | undefined {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  const width = Math.min(a.x + a.width, b.x + b.width) - x
  const height = Math.min(a.y + a.height, b.y + b.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : undefined
}
