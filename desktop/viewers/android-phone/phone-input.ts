import { isRecord } from '../../ground/forms.ts'

type Payload = Readonly<Record<string, unknown>>

const KEYCODES = new Map([
  ['back', 'KEYCODE_BACK'],
  ['delete', 'KEYCODE_DEL'],
  ['down', 'KEYCODE_DPAD_DOWN'],
  ['end', 'KEYCODE_MOVE_END'],
  ['enter', 'KEYCODE_ENTER'],
  ['escape', 'KEYCODE_BACK'],
  ['home', 'KEYCODE_HOME'],
  ['left', 'KEYCODE_DPAD_LEFT'],
  ['recent', 'KEYCODE_APP_SWITCH'],
  ['return', 'KEYCODE_ENTER'],
  ['right', 'KEYCODE_DPAD_RIGHT'],
  ['space', 'KEYCODE_SPACE'],
  ['tab', 'KEYCODE_TAB'],
  ['up', 'KEYCODE_DPAD_UP'],
])

/** By kind, the words of the phone's own `input` command. Its shell reads them, so nothing gets there as it came. */
const commands = new Map<unknown, (payload: Payload) => string[]>([
  ['tap', (payload) => ['tap', ...point(payload, 'x', 'y')]],
  [
    'swipe',
    (payload) => [
      'swipe',
      ...point(payload, 'fromX', 'fromY'),
      ...point(payload, 'toX', 'toY'),
      duration(payload.durationMs),
    ],
  ],
  ['key', ({ key }) => ['keyevent', KEYCODES.get(String(key).toLowerCase()) ?? refuse('Unsupported Android key')]],
  ['text', ({ text }) => ['text', written(text)]],
])

export function phoneInput(payload: unknown): string[] {
  if (!isRecord(payload)) return refuse('Invalid Android input')
  const command = commands.get(payload.type) ?? refuse('Unsupported Android input')
  return command(payload)
}

/** Pages name a point by parts of the picture, which they may show at any size. */
function point({ width, height, ...payload }: Payload, ...names: [x: string, y: string]): string[] {
  const sizes = [width, height]
  return names.map((name, at) => {
    const [part, size] = [payload[name], sizes[at]]
    if (!sizes.every((each) => isWithin(each, 100, 10_000)) || !isWithin(part, 0, 1))
      return refuse('Invalid Android coordinates')
    return String(Math.round(Number(part) * Number(size)))
  })
}

const isWithin = (value: unknown, least: number, most: number) =>
  typeof value === 'number' && value >= least && value <= most

const duration = (wanted: unknown) =>
  String(Number.isFinite(wanted) ? Math.min(Math.max(Math.round(Number(wanted)), 80), 1500) : 260)

function written(text: unknown): string {
  if (typeof text !== 'string' || !/^[A-Za-z0-9 _.,@-]{1,64}$/.test(text))
    return refuse('Android text currently supports letters, numbers, spaces, and basic punctuation')
  return text.replaceAll(' ', '%s')
}

function refuse(message: string): never {
  throw new Error(message)
}
