const ADDRESS = /^[^\s@]{1,64}@[^\s@.]+(\.[^\s@.]+)+$/
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused here
const CONTROL = /[\u0000-\u001f\u007f]/

/** The address as it is stored and sent, or null for what is none. */
export function cleanEmail(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const address = value.trim().toLowerCase()
  return address.length <= 254 && !CONTROL.test(address) && ADDRESS.test(address) ? address : null
}
