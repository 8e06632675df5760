import type { Box } from '../platform/geometry.ts'
import type { Accessibility, Element } from './accessibility.ts'
import type { ScreenWindow } from './windows.ts'

interface SeenElement {
  /** By which the next call names it. */
  readonly element_token: string
  readonly role: string
  readonly name: string
  /** What is written in it. */
  readonly value?: string
  readonly states: readonly string[]
  /** In the window. */
  readonly frame: Box
  readonly depth: number
}

/** With what can be asked of it. */
type Seen = SeenElement & { readonly faces: readonly unknown[] }

/** The system's numbers of them. */
const STATES = { checked: 4, editable: 7, expanded: 10, focused: 12, selected: 23, showing: 25 } as const
const PROGRAM_PATH = '/org/a11y/atspi/accessible/root'
const [ON_SCREEN, IN_WINDOW] = [0, 1]
const MOST_VALUE = 4_000
const nothing = { x: 0, y: 0, width: 0, height: 0 }
const isSame = (one: Box, other: Box) =>
  (['x', 'y', 'width', 'height'] as const).every((side) => Math.abs(one[side] - other[side]) <= 2)

const tokenOf = ({ service, path }: Element) => service + path
export function readToken(token: string): Element {
  const at = token.indexOf('/')
  if (at <= 0) throw new Error('This element_token is none of get_window_state.')
  return { service: token.slice(0, at), path: token.slice(at) }
}

/** What stands in the windows of other programs, and what can be done with it there. */
export function createElements({ call, children, pidOf, property, programs }: Accessibility) {
  async function statesOf(element: Element): Promise<string[]> {
    const [[low = 0]] = (await call(element, 'Accessible', 'GetState')) as [number[]]
    return Object.entries(STATES).flatMap(([name, at]) => (low & (1 << at) ? [name] : []))
  }
  async function boxOf(element: Element, from = IN_WINDOW): Promise<Box> {
    const [[x, y, width, height]] = (await call(element, 'Component', 'GetExtents', 'u', [from])) as [
      [number, number, number, number],
    ]
    return { x, y, width, height }
  }
  const facesOf = async (element: Element) => {
    const [faces] = (await call(element, 'Accessible', 'GetInterfaces')) as [string[]]
    return faces.map((face) => face.split('.').at(-1))
  }

  async function textOf(element: Element): Promise<string> {
    const length = Number(await property(element, 'Text', 'CharacterCount'))
    const [text] = await call(element, 'Text', 'GetText', 'ii', [0, Math.min(length, MOST_VALUE)])
    return String(text)
  }

  async function see(element: Element, depth: number): Promise<Seen> {
    const [name, [role], states, faces] = await Promise.all([
      property(element, 'Accessible', 'Name'),
      call(element, 'Accessible', 'GetRoleName'),
      statesOf(element),
      facesOf(element),
    ])
    const [frame, value] = await Promise.all([
      faces.includes('Component') ? boxOf(element).catch(() => nothing) : nothing,
      faces.includes('Text') ? textOf(element).catch(() => '') : '',
    ])
    const seen = {
      element_token: tokenOf(element),
      role: String(role),
      name: String(name),
      states,
      frame,
      depth,
      faces,
    }
    return value ? { ...seen, value } : seen
  }

  /** What a window shows, from the top, as far as somebody could see it. */
  async function within(window: Element, { depth = 40, count = 500 } = {}): Promise<Seen[]> {
    const found: Seen[] = []
    const visit = async (element: Element, at: number) => {
      if (found.length >= count) return
      const seen = await see(element, at).catch(() => undefined)
      if (!seen?.states.includes('showing')) return
      found.push(seen)
      if (at >= depth) return
      for (const child of await children(element).catch(() => [])) await visit(child, at + 1)
    }
    await visit(window, 0)
    return found
  }

  return {
    within,
    boxOf,
    /** The window as its program describes it. Several of one name are told apart by where they are. */
    async windowOf({ pid, title, box }: ScreenWindow): Promise<Element> {
      const own = (await programs()).filter((program) => program.pid === pid)
      const all = (await Promise.all(own.map((program) => children(program).catch(() => [])))).flat()
      const described = await Promise.all(
        all.map(async (element) => {
          // Some count the frame that the window manager draws, and then its content alone is as large as the window.
          const parts = [element, ...(await children(element).catch(() => []))]
          const boxes = await Promise.all(parts.map((part) => boxOf(part, ON_SCREEN).catch(() => nothing)))
          const name = await property(element, 'Accessible', 'Name').catch(() => '')
          return { element, isNamed: name === title, isThere: boxes.some((one) => isSame(one, box)) }
        }),
      )
      const named = described.filter(({ isNamed }) => isNamed)
      const [only, another] = named.length === 1 ? named : described.filter(({ isThere }) => isThere)
      if (!only || another)
        throw new Error(`"${title}" doesn’t say what it shows. It takes delivery_mode "foreground".`)
      return only.element
    },
    /** Names that bots keep can outlive the program, and another one may have them now. */
    async belonging(token: string, pid: number): Promise<Element> {
      const element = readToken(token)
      const owner = await pidOf(element.service).catch(() => undefined)
      if (owner !== pid) throw new Error('This element is gone. Look at the window again with get_window_state.')
      return element
    },
    /** Has a button do what a click would. */
    async press(element: Element, action: string) {
      if (!(await facesOf(element)).includes('Action'))
        throw new Error('This element can’t be pressed in the background.')
      const [actions] = (await call(element, 'Action', 'GetActions')) as [[string, string, string][]]
      const wanted = actions.findIndex(([name]) => name.toLowerCase().replace(/\W/g, '_') === action)
      // The first is what a click does, whatever it is called.
      if (wanted < 0 && action !== 'press') throw new Error(`This element knows no "${action}".`)
      const [done] = await call(element, 'Action', 'DoAction', 'i', [Math.max(wanted, 0)])
      if (done !== true) throw new Error('The program didn’t do it.')
    },
    /** The innermost element at a point of the window. */
    async at(window: Element, x: number, y: number): Promise<Element> {
      const all = await within(window)
      const hit = all.findLast(
        ({ frame }) => x >= frame.x && y >= frame.y && x < frame.x + frame.width && y < frame.y + frame.height,
      )
      if (!hit) throw new Error('Nothing is at this point of the window.')
      return readToken(hit.element_token)
    },
    /** Writes at a place of the text, or where its own mark stands. Answers where it goes on. */
    async write(element: Element, text: string, place?: number): Promise<number> {
      const root = { ...element, path: PROGRAM_PATH }
      const [at, toolkit] = await Promise.all([
        place ?? property(element, 'Text', 'CaretOffset').then((mark) => Math.max(Number(mark), 0)),
        property(root, 'Application', 'ToolkitName').catch(() => ''),
      ])
      // One of them counts letters, all others bytes.
      const length = toolkit === 'Qt' ? text.length : Buffer.byteLength(text)
      const [done] = await call(element, 'EditableText', 'InsertText', 'isi', [at, text, length])
      if (done !== true) throw new Error('The program took no text.')
      return at + [...text].length
    },
  }
}
