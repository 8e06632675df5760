/** Tells the local server that its owner asks. */
export const DESKTOP_MUTATION_HEADER = 'X-Marlzelk-Desktop-Owner'

/** The headers of one of the main process's own requests to the server. */
export function desktopServerHeaders(
  headers: Readonly<Record<string, string>>,
  { packaged, token }: { packaged: boolean; token: string },
): Record<string, string> {
  if (!packaged) return { ...headers }
  if (!/^[\w-]{43}$/.test(token)) throw new Error('invalid desktop mutation capability')
  return { ...headers, [DESKTOP_MUTATION_HEADER]: token }
}
