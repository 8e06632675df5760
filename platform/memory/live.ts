type Together<Part> = (Part extends unknown ? (part: Part) => void : never) extends (all: infer All) => void
  ? All
  : never

/** Gives the first object the properties of the others. Unlike a spread, it keeps their getters live. */
export function withLive<Whole extends object, Parts extends object[]>(whole: Whole, ...parts: Parts) {
  for (const part of parts) Object.defineProperties(whole, Object.getOwnPropertyDescriptors(part))
  return whole as Whole & Together<Parts[number]>
}
