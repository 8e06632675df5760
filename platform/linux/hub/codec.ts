/** Turns values into text and back. `aside` takes what can't be text and travels beside it. */
interface Codec {
  write(value: unknown, aside?: unknown[]): string
  /** Throws for text that no `write` made. */
  read(text: string, aside?: readonly unknown[]): unknown
}

/** What one pair of sides can exchange beyond plain values: a kind (one letter) and a text of its own. */
interface Extras {
  write(value: object, aside: unknown[] | undefined): string | undefined
  read(kind: string, text: string, aside: readonly unknown[] | undefined): unknown
}

/**
 * Plain JSON, with what JSON lacks as texts that begin with "~".
 *
 * Its source is also sent to pages, so it uses nothing from outside itself. It runs among a page's own scripts, so it
 * takes the engine's functions before them and looks nothing up later that a page could have replaced.
 */
export function createCodec(extras?: Extras): Codec {
  const { apply } = Reflect
  const { isArray } = Array
  const { getOwnPropertyDescriptor, getPrototypeOf, is, keys, setPrototypeOf } = Object
  const { parse, stringify } = JSON
  const { slice } = String.prototype
  const { toString: nameOf } = Object.prototype
  const { fromBase64, prototype: bytes } = Uint8Array
  const { toBase64 } = bytes
  const { get: kindOfBytes } = getOwnPropertyDescriptor(getPrototypeOf(bytes), Symbol.toStringTag) as { get(): string }
  const [number, TypeFault] = [Number, TypeError]
  const deepest = 200

  interface Place {
    readonly value: object
    readonly depth: number
    readonly above: Place | undefined
  }

  /** The value itself where JSON can carry it, else a copy with texts for what it lacks. */
  const plain = (value: unknown, aside: unknown[] | undefined, above: Place | undefined): unknown => {
    if (typeof value === 'string') return value !== '' && value[0] === '~' ? `~${value}` : value
    if (typeof value === 'boolean' || value === null) return value
    if (typeof value === 'undefined') return '~u'
    if (typeof value === 'number') {
      if (is(value, -0)) return '~n-0'
      return value - value === 0 ? value : `~n${value}`
    }
    if (typeof value !== 'object' && typeof value !== 'function') throw new TypeFault(`A ${typeof value} can't be sent`)
    return plainObject(value, aside, above)
  }

  const plainObject = (value: object, aside: unknown[] | undefined, above: Place | undefined): unknown => {
    for (let place = above; place; place = place.above) {
      if (place.value === value) throw new TypeFault("A value that contains itself can't be sent")
    }
    const here = { value, depth: above ? above.depth + 1 : 1, above }
    if (here.depth > deepest) throw new TypeFault("A value nested this deeply can't be sent")
    const list = isArray(value)
    if (!list) {
      if (apply(kindOfBytes, value, []) === 'Uint8Array') return `~b${apply(toBase64, value, [])}`
      const extra = extras?.write(value, aside)
      if (extra) return `~${extra}`
      const parent = typeof value === 'function' ? value : getPrototypeOf(value)
      if (parent && (parent === value || getPrototypeOf(parent))) {
        throw new TypeFault(`Only plain values can be sent, not ${apply(nameOf, value, [])}`)
      }
    }
    const record = value as Record<string | number, unknown>
    const names = list ? undefined : keys(value)
    const length = names ? names.length : (value as unknown[]).length
    // A page may have given all objects a `toJSON`, which counts for none that has no prototype.
    let copy = (value as { toJSON?: unknown }).toJSON === undefined ? undefined : bare(value, names)
    for (let i = 0; i < length; i += 1) {
      const name = names ? (names[i] as string) : i
      const before = record[name]
      const after = plain(before, aside, here)
      if (after === before) continue
      copy ??= bare(value, names)
      copy[name] = after
    }
    return copy ?? value
  }

  const bare = (value: object, names: readonly string[] | undefined): Record<string | number, unknown> => {
    const copy = setPrototypeOf(names ? {} : [], null)
    const length = names ? names.length : (value as unknown[]).length
    for (let i = 0; i < length; i += 1) {
      const name = names ? (names[i] as string) : i
      copy[name] = (value as Record<string | number, unknown>)[name]
    }
    return copy
  }

  const revive = (value: unknown, aside: readonly unknown[] | undefined, depth: number): unknown => {
    if (typeof value === 'string') return value !== '' && value[0] === '~' ? unwrap(value, aside) : value
    if (typeof value !== 'object' || value === null) return value
    if (depth > deepest) throw new TypeFault('The value is nested too deeply')
    const record = value as Record<string | number, unknown>
    const names = isArray(value) ? undefined : keys(value)
    const length = names ? names.length : (value as unknown[]).length
    for (let i = 0; i < length; i += 1) {
      const name = names ? (names[i] as string) : i
      if (name === '__proto__') throw new TypeFault("The name __proto__ can't be sent")
      const before = record[name]
      const after = revive(before, aside, depth + 1)
      if (after !== before) record[name] = after
    }
    return value
  }

  const unwrap = (text: string, aside: readonly unknown[] | undefined): unknown => {
    const rest = apply(slice, text, [2])
    switch (text[1]) {
      case '~':
        return `~${rest}`
      case 'u':
        return undefined
      case 'n':
        return number(rest)
      case 'b':
        return apply(fromBase64, undefined, [rest])
    }
    if (!extras) throw new TypeFault('The text was not made here')
    return extras.read(text[1] ?? '', rest, aside)
  }

  return {
    write: (value, aside) => stringify(plain(value, aside, undefined)),
    read: (text, aside) => revive(parse(text), aside, 1),
  }
}
