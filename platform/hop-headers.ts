/** Names and values by turns, as Node.js reads them off the wire. */
export type RawHeaders = readonly string[]

/** What speaks to the next hop alone. */
const hopByHop = [
  'connection',
  'keep-alive',
  'proxy-authenticate',
  'proxy-authorization',
  'proxy-connection',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
]

/** The headers that a proxy passes on, without those that it will give itself. */
export function forNextHop(raw: RawHeaders, given: Readonly<Record<string, string>> = {}): string[] {
  const dropped = new Set([...hopByHop, ...Object.keys(given).map((name) => name.toLowerCase())])
  for (const [name, value] of pairs(raw))
    if (name.toLowerCase() === 'connection')
      for (const named of value.split(',')) dropped.add(named.trim().toLowerCase())
  return [...pairs(raw)].filter(([name]) => !dropped.has(name.toLowerCase())).flat()
}

export function headerLines(raw: RawHeaders): string {
  return [...pairs(raw)].map(([name, value]) => `${name}: ${value}\r\n`).join('')
}

function* pairs(raw: RawHeaders): Generator<[name: string, value: string]> {
  for (let at = 0; at < raw.length; at += 2) yield [raw[at] ?? '', raw[at + 1] ?? '']
}
