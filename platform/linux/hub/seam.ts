import type { createCodec as CreateCodec } from './codec.ts'
import type { Document } from './document.ts'

type Run = (...values: unknown[]) => unknown

/** One side of the way between the two worlds of a document. */
interface Seam {
  /** Lets the other side call a function; the first one lent has the number 1. */
  lend(run: Run): number
  /** A function of this side that calls the other side's function of that number. */
  borrow(id: number): Run
}

/**
 * The seam between a page's own world and the bridge's. Both sides run this same function on the two ends of one node,
 * `box`: it holds the message while an event makes the other side read it, and then the reply.
 *
 * Only texts cross, and files as copies, so neither side ever holds an object of the other. The bridge's side takes
 * whatever arrives for something that the page made up: a message can call the functions that were lent to the page,
 * and settle the promises it was asked for. That is all a page gains should it ever reach the box.
 *
 * Its source is sent to pages. It runs among a page's own scripts, so it takes the engine's functions before them and
 * looks nothing up later that a page could have replaced; a list's iterator is such a thing.
 */
export function createSeam(createCodec: typeof CreateCodec, box: EventTarget, hears: string, tells: string): Seam {
  const { CharacterData } = globalThis as unknown as Document
  const { apply } = Reflect
  const { freeze, getOwnPropertyDescriptor } = Object
  const { addEventListener, dispatchEvent } = EventTarget.prototype
  const { get: getText, set: setText } = getOwnPropertyDescriptor(CharacterData.prototype, 'data') as Accessor
  const { get: getDetail } = getOwnPropertyDescriptor(CustomEvent.prototype, 'detail') as Accessor
  const { get: getKey, set: setKey } = WeakMap.prototype
  const { get: getItem, set: setItem, delete: deleteItem } = Map.prototype
  const { deref } = WeakRef.prototype
  const { register } = FinalizationRegistry.prototype
  const { then } = Promise.prototype
  const { slice } = String.prototype
  const our = { Event: CustomEvent, Error, File, Number, Promise, String, WeakRef }

  interface Accessor {
    get(): unknown
    set(value: unknown): void
  }

  const lent = new Map<number, Run>()
  const numbers = new WeakMap<Run, number>()
  const borrowed = new Map<number, WeakRef<Run>>()
  const awaited = new Map<number, { settle(value: unknown): void; fail(error: Error): void }>()
  let last = 0

  /** The other side forgets a function once nobody here holds its stand-in. */
  const unused = new FinalizationRegistry<number>((id) => {
    if (held(id)) return
    apply(deleteItem, borrowed, [id])
    ask(`d${id}`)
  })

  const held = (id: number): Run | undefined => {
    const known = apply(getItem, borrowed, [id]) as WeakRef<Run> | undefined
    return known && (apply(deref, known, []) as Run | undefined)
  }

  const borrow = (id: number): Run => {
    const living = held(id)
    if (living) return living
    const run = freeze((...values: unknown[]) => {
      const files: unknown[] = []
      return ask(`c${codec.write([id, values], files)}`, files)
    })
    apply(setItem, borrowed, [id, new our.WeakRef(run)])
    apply(register, unused, [run, id])
    return run
  }

  const lend = (run: Run): number => {
    let id = apply(getKey, numbers, [run]) as number | undefined
    if (!id) {
      last += 1
      id = last
      apply(setKey, numbers, [run, id])
    }
    apply(setItem, lent, [id, run])
    return id
  }

  const follow = (promise: Promise<unknown>): number => {
    last += 1
    const id = last
    const fail = (error: unknown) => void ask(`s${codec.write([id, false, reason(error)])}`)
    const settle = (value: unknown) => {
      let text: string
      try {
        text = codec.write([id, true, value])
      } catch (error) {
        return fail(error)
      }
      ask(`s${text}`)
    }
    apply(then, promise, [settle, fail])
    return id
  }

  const codec = createCodec({
    write(value, files) {
      if (typeof value === 'function') return `f${lend(value as Run)}`
      if (value instanceof our.Promise) return `p${follow(value)}`
      if (!files || !(value instanceof our.File)) return undefined
      files[files.length] = value
      return `o${files.length - 1}`
    },
    read(kind, text, files) {
      const id = our.Number(text)
      if (kind === 'f') return borrow(id)
      if (kind === 'p') return new our.Promise((settle, fail) => apply(setItem, awaited, [id, { settle, fail }]))
      return files?.[id]
    },
  })

  const reason = (error: unknown): string => {
    if (typeof error !== 'object' || error === null) return our.String(error)
    const { message } = error as Error
    return typeof message === 'string' ? message : 'Unknown error'
  }

  const ask = (message: string, files?: unknown[]): unknown => {
    const detail = files?.length ? files : null
    apply(setText, box, [message])
    apply(dispatchEvent, box, [new our.Event(tells, { __proto__: null, detail } as object)])
    const reply = apply(getText, box, []) as string
    apply(setText, box, [''])
    const text = apply(slice, reply, [1])
    if (reply[0] === '+') return codec.read(text)
    throw new our.Error(reply[0] === '-' ? text : 'The other side did not answer')
  }

  const answer = (message: string, files: unknown): unknown => {
    const rest = apply(slice, message, [1])
    if (message[0] === 'd') return void apply(deleteItem, lent, [our.Number(rest)])
    const parts = codec.read(rest, files as unknown[]) as [number, unknown, unknown]
    if (message[0] === 's') return settled(parts[0], parts[1] === true, parts[2])
    const run = apply(getItem, lent, [parts[0]]) as Run | undefined
    if (!run) throw new our.Error('The function is gone')
    return apply(run, undefined, parts[1] as unknown[])
  }

  const settled = (id: number, well: boolean, value: unknown): void => {
    const promise = apply(getItem, awaited, [id]) as ReturnType<(typeof awaited)['get']>
    apply(deleteItem, awaited, [id])
    if (well) promise?.settle(value)
    else promise?.fail(new our.Error(value as string))
  }

  apply(addEventListener, box, [
    hears,
    (event: CustomEvent) => {
      let reply: string
      try {
        reply = `+${codec.write(answer(apply(getText, box, []) as string, apply(getDetail, event, [])))}`
      } catch (error) {
        reply = `-${reason(error)}`
      }
      apply(setText, box, [reply])
    },
  ])

  return { lend, borrow }
}
