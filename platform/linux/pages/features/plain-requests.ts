import type { Protocol } from 'devtools-protocol'
import type { EnginePage } from '../engine-page.ts'

/**
 * A server can tell the engine to ask its host by https alone, for years, and the engine then does so at every port.
 * Another server of the person's on that host, which doesn't speak it, would be out of their reach.
 */
export function createPlainRequests(page: EnginePage) {
  let asked: { readonly id: string; readonly url: string } | undefined

  /** No page leads another one off its encryption. */
  const isWanted = (url: string) => page.isAsked(url) || URL.parse(page.url())?.origin === new URL(url).origin

  return {
    /** The address that a page was to show, where the engine now asks for the same one by https. Told once for each load. */
    meant({ requestId, redirectedRequestId, frameId, request }: Protocol.Fetch.RequestPausedEvent): string | undefined {
      if (!page.frame(frameId)?.main) return
      const before = asked
      asked = redirectedRequestId ? undefined : { id: requestId, url: request.url }
      if (!before?.url.startsWith('http:') || before.id !== redirectedRequestId) return
      if (before.url.replace('http:', 'https:') === request.url && isWanted(before.url)) return before.url
    },
  }
}
