import type { BridgeWorld, Sender } from '../hub.ts'
import type { Bridge, Frame, Page } from '../pages.ts'
import type { createHub } from './hub.ts'
import { carried } from './values.ts'

type Run = (...values: unknown[]) => void

/** What lies between a page and the app: the page's end of the hub, and the messages sent to the page. */
export function createBridge({ hub, bridge, page }: BridgeNeeds) {
  const received: unknown[][] = []
  const exposed: Record<string, object> = {}
  const ears = new Map<string, Set<{ run: Run }>>()
  let document: { readonly switches: readonly string[]; readonly listeners: Map<string, Set<{ run: Run }>> } | undefined
  let actedAt = Number.NEGATIVE_INFINITY

  return {
    /** A frame's ways to the app. */
    from(frame: Frame): Pick<BridgeWorld, 'call' | 'callNow' | 'tell'> {
      const sender = (): Sender => {
        if (!bridge()) throw new Error('this page was made without a bridge')
        return { page: page(), frame: frame.url() || frame.main ? frame : undefined }
      }
      return {
        call: async (channel, ...values) => hub.call(sender(), channel, values),
        callNow: (channel, ...values) => hub.callNow(sender(), channel, values),
        tell(channel, ...values) {
          const from = sender()
          const own = ears.get(channel)
          if (!own?.size) return hub.tell(from, channel, values)
          for (const { run } of [...own]) run(...carried(values))
        },
      }
    },
    world: {
      get switches() {
        return document?.switches ?? []
      },
      expose(name: string, value: object) {
        exposed[name] = value
      },
      on: (channel: string, run: Run) => listen(document?.listeners ?? new Map(), channel, run),
      /** True for a second after the person clicked or typed. */
      personActs: () => performance.now() - actedAt < 1000,
      pathOf: (file: object) => ('path' in file ? String(file.path) : ''),
    },
    received,
    exposed,
    acted() {
      actedAt = performance.now()
    },
    /** The bridge script runs anew; what the last document listened to is forgotten. */
    renew() {
      const script = bridge()
      document = script && { switches: [...(script.switches?.() ?? [])], listeners: new Map() }
    },
    /** Nobody listens in the page until its next document. */
    end() {
      document = undefined
    },
    hear: (channel: string, run: Run) => listen(ears, channel, run),
    send(channel: string, values: readonly unknown[]) {
      const copies = carried(values)
      if (!document) return
      received.push([channel, ...copies])
      for (const { run } of [...(document.listeners.get(channel) ?? [])]) run(...copies)
    },
  }
}

interface BridgeNeeds {
  readonly hub: ReturnType<typeof createHub>
  readonly bridge: () => Bridge | undefined
  readonly page: () => Page
}

function listen(listeners: Map<string, Set<{ run: Run }>>, channel: string, run: Run) {
  const listener = { run }
  const ofChannel = listeners.get(channel) ?? new Set()
  listeners.set(channel, ofChannel.add(listener))
  return () => void ofChannel.delete(listener)
}
