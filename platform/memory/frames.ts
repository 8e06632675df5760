import type { Frame } from '../pages.ts'

/** A frame whose address is its page's to change; empty once it is gone. */
export function createFrame(id: string, url: () => string, parent?: Frame): Frame {
  return {
    id,
    main: parent === undefined,
    url,
    origin: () => (URL.canParse(url()) ? new URL(url()).origin : 'null'),
    parent: () => parent,
  }
}

/** What the engine says about a request's origin, which no page can change. */
export function askedBy(frame: Frame | undefined, url: string): Record<string, string> {
  if (!frame) return { 'sec-fetch-site': 'none' }
  const from = frame.origin()
  const to = new URL(url)
  if (from === to.origin) return { origin: from, 'sec-fetch-site': 'same-origin' }
  const sameHost = URL.canParse(from) && new URL(from).hostname === to.hostname
  return { origin: from, 'sec-fetch-site': sameHost ? 'same-site' : 'cross-site' }
}
