import { fetchChecked } from '../../ground/checked-fetch.ts'
import type { Fetch } from '../../ground/requests.ts'
import { ownerToken } from './desktop-mutation-token.ts'
import { desktopServerHeaders } from './desktop-server-auth.ts'
import { isServing, type LocalServer } from './local-server.ts'

const SILENCE_MS = 10_000

/** Asks this computer's server as its owner, and nobody else, whoever may have its port since. */
export function createServerFetch({
  server,
  packaged,
  unanswered = () => {},
}: {
  server: LocalServer
  packaged: boolean
  /** A request has waited long for its answer to begin, whether or not somebody still waits. */
  unanswered?: () => void
}): Fetch {
  return async (url, init) => {
    const { proc, port } = server
    const serves = () => server.proc === proc && !server.relayToken && isServing(server)
    if (!serves()) throw new Error('not running')
    const asked = new Request(url, init)
    const token = proc ? ownerToken(proc) : ''
    const headers = desktopServerHeaders(Object.fromEntries(asked.headers), { packaged, token })
    asked.signal.throwIfAborted()
    const silence = setTimeout(unanswered, SILENCE_MS).unref()
    const answer = await fetchChecked(asked, { port, headers, allowed: serves })
    clearTimeout(silence)
    return answer
  }
}
