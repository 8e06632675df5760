/** The number for a colour such as "#1a2b3c"; white for anything else. */
export function colourOf(value: string | undefined): number {
  const [, digits] = /^#([\da-f]{6})(?:[\da-f]{2})?$/i.exec(value ?? '') ?? []
  return digits ? Number.parseInt(digits, 16) : 0xffffff
}
