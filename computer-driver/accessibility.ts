import { type Bus, createBus, daemon, type Peer, sessionBusAddress } from '../platform/linux/bus/bus.ts'

/** One thing that a program shows: a window, a button, a text. */
export interface Element {
  readonly service: string
  readonly path: string
}

interface Program extends Element {
  readonly pid: number
}

const FACE = 'org.a11y.atspi.'
const registry: Element = { service: 'org.a11y.atspi.Registry', path: '/org/a11y/atspi/accessible/root' }
const launcher: Peer = { service: 'org.a11y.Bus', path: '/org/a11y/bus', face: 'org.a11y.Bus' }

export type Accessibility = ReturnType<typeof createAccessibility>

/**
 * The bus on which programs describe what they show, for people who can't see or point. What is done over it reaches a
 * program whether or not its window is in front, and leaves pointer and keyboard to the person.
 */
export function createAccessibility({ log }: { log: (line: string) => void }) {
  const session = createBus({ address: sessionBusAddress(process.env), log })
  let opening: Promise<Bus> | undefined
  let opened: Bus | undefined

  /** It listens elsewhere after each of its starts. */
  function open(): Promise<Bus> {
    if (opened?.lost()) opening = undefined
    opening ??= session.call(launcher, 'GetAddress').then(
      ([address]) => {
        opened = createBus({ address: String(address), log })
        return opened
      },
      (error) => {
        opening = undefined
        throw error
      },
    )
    return opening
  }

  const call = async (
    { service, path }: Element,
    face: string,
    member: string,
    signature = '',
    values: unknown[] = [],
  ) => (await open()).call({ service, path, face: FACE + face }, member, signature, values)
  const children = async (element: Element): Promise<Element[]> => {
    const [found] = await call(element, 'Accessible', 'GetChildren')
    return (found as [string, string][]).map(([service, path]) => ({ service, path }))
  }
  async function pidOf(service: string): Promise<number> {
    const [pid] = await (await open()).call(daemon, 'GetConnectionUnixProcessID', 's', [service])
    return Number(pid)
  }

  return {
    call,
    children,
    pidOf,
    property: async ({ service, path }: Element, face: string, name: string) =>
      (await open()).property({ service, path, face: FACE + face }, name),
    /** Those that describe what they show. One that has just ended is none. */
    async programs(): Promise<Program[]> {
      const found = await Promise.all(
        (await children(registry)).map(async (element) => {
          const pid = await pidOf(element.service).catch(() => undefined)
          return pid === undefined ? [] : [{ ...element, pid }]
        }),
      )
      return found.flat()
    },
    async close() {
      await Promise.all([session.close(), opened?.close()])
    },
  }
}
