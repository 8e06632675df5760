import type { BridgeWorld } from '../../hub.ts'
import { createCodec } from './codec.ts'
import type { Document } from './document.ts'
import { createSeam } from './seam.ts'

/** What the main process tells a bridge at the start of a document. */
export interface Welcome {
  /** The name under which the way to the main process lies for a moment. */
  readonly way: string
  readonly switches: readonly string[]
}

/**
 * The scripts that every document of a page with a bridge starts with, in this order: one in the page's own world, one
 * in the bridge's. `secret` is known to them alone, so that the page's world can't be sent another box.
 */
export function documentScripts(secret: string, bridge: string): { readonly page: string; readonly bridge: string } {
  const parts = `${createCodec},${createSeam},${JSON.stringify(secret)}`
  return {
    page: `'use strict';(${openPageSide})(${parts})`,
    bridge: `'use strict';(${openBridge})(${parts},function(shell){${bridge}\n})\n//# sourceURL=${secret}`,
  }
}

/** Waits in the page's own world for the box, and puts there what the bridge exposes. */
function openPageSide(codec: typeof createCodec, seam: typeof createSeam, secret: string): void {
  const page = globalThis as unknown as Document
  if (page.top !== page.self) return
  const { defineProperty, freeze, keys } = Object
  const { isView } = ArrayBuffer

  const freezeAll = (value: unknown): void => {
    if (typeof value !== 'object' || value === null || isView(value)) return
    const names = keys(value)
    for (let i = 0; i < names.length; i += 1) freezeAll((value as Record<string, unknown>)[names[i] as string])
    freeze(value)
  }

  page.addEventListener(
    secret,
    ({ relatedTarget }) => {
      seam(codec, relatedTarget, 'to-page', 'to-bridge').lend((name, value) => {
        freezeAll(value)
        defineProperty(page, name as string, { __proto__: null, enumerable: true, value } as PropertyDescriptor)
      })
    },
    { once: true },
  )
}

/** Runs the app's bridge script in a world of its own, and speaks with the main process for it. */
function openBridge(
  codec: typeof createCodec,
  seam: typeof createSeam,
  secret: string,
  script: (shell: BridgeWorld) => void,
): void {
  const page = globalThis as unknown as Document & Record<string, (text: string) => void>
  if (page.top !== page.self) return
  const { write, read } = codec()
  const ears = new Map<unknown, Set<{ run(...values: unknown[]): void }>>()
  const calls = new Map<unknown, { settle(value: unknown): void; fail(error: Error): void }>()
  const { userActivation } = page.navigator
  let lastCall = 0
  let answer: unknown[] = []
  let asked: object | undefined

  /** The main process holds this function and calls it with all it has to say. */
  const hear = (text: string): object | undefined => {
    const [kind, to, ...values] = read(text) as unknown[]
    if (kind === 'file') return asked
    if (kind === 'answer') answer = [to, ...values]
    if (kind === 'tell') for (const { run } of [...(ears.get(to) ?? [])]) guarded(() => run(...values))
    if (kind !== 'done' && kind !== 'failed') return undefined
    const call = calls.get(to)
    calls.delete(to)
    if (kind === 'done') call?.settle(values[0])
    else call?.fail(new Error(values[0] as string))
    return undefined
  }

  const guarded = (run: () => void) => {
    try {
      run()
    } catch (error) {
      send('broken', `${error instanceof Error ? error.stack : error}`)
    }
  }

  /** The first stop: here the main process takes `hear` from the function's arguments. */
  const greet = (_hear: typeof hear): unknown => {
    // biome-ignore lint/suspicious/noDebugger: the page waits here until the main process lets it go on.
    debugger
    return answered()
  }

  const wait = (): unknown => {
    // biome-ignore lint/suspicious/noDebugger: the page waits here until the main process lets it go on.
    debugger
    return answered()
  }

  const answered = () => {
    const [well, value] = answer
    answer = []
    if (well === true) return value
    throw new Error(typeof value === 'string' ? value : 'The app did not answer')
  }

  const { way, switches } = greet(hear) as Welcome
  const out = page[way] as (text: string) => void
  delete page[way]
  const send = (...parts: unknown[]) => out(write(parts))

  const box = page.document.createComment('')
  page.dispatchEvent(new page.FocusEvent(secret, { relatedTarget: box }))
  // Within a closed shadow tree, so that a page's `window.event` never shows the box's own events.
  page.document.createElementNS('http://www.w3.org/1999/xhtml', 'div').attachShadow({ mode: 'closed' }).append(box)
  const expose = seam(codec, box, 'to-bridge', 'to-page').borrow(1)

  guarded(() =>
    script({
      switches,
      expose: (name, value) => void expose(name, value),
      call: (channel, ...values) =>
        new Promise((settle, fail) => {
          lastCall += 1
          send('call', channel, values, lastCall)
          calls.set(lastCall, { settle, fail })
        }),
      callNow(channel, ...values) {
        send('now', channel, values)
        return wait()
      },
      tell: (channel, ...values) => send('tell', channel, values),
      on(channel, run) {
        const ofChannel = ears.get(channel) ?? new Set()
        const ear = { run }
        ears.set(channel, ofChannel.add(ear))
        return () => void ofChannel.delete(ear)
      },
      personActs: () => userActivation.isActive,
      pathOf(file) {
        asked = file
        send('file')
        try {
          return wait() as string
        } finally {
          asked = undefined
        }
      },
    }),
  )
}
