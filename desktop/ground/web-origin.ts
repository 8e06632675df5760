/** The origin that two addresses must share; none for what no server sent, so that two such pages never count as one. */
export function webOrigin(address: unknown): string | undefined {
  const origin = typeof address === 'string' ? URL.parse(address)?.origin : undefined
  return origin === 'null' ? undefined : origin
}
