import type { Protocol } from 'devtools-protocol'
import type { Engine } from '../../engine/engine.ts'
import { holdRequests } from '../../engine/hold-requests.ts'
import type { Session } from '../../engine/session.ts'
import { isBlank } from '../blank-pages.ts'
import type { FeatureHost } from '../feature.ts'

type Paused = Protocol.Fetch.RequestPausedEvent

/** Milliseconds in which the engine tells of a frame that has already asked for something. */
const patience = 1000

/**
 * Holds every request for a document once more, at the engine as a whole. A sandboxed frame gets a process of its own,
 * and its document runs for some milliseconds before that process is listened to. What it asks for meanwhile meets no
 * page's hold, but it does meet this one, which stands before any frame.
 */
export function createLastGate({ engine }: { engine: Engine }) {
  const gates = new Map<FeatureHost['page'], (paused: Paused) => boolean>()
  /** Let go by a page's own hold, and on their way here. */
  const judged = new Set<string>()
  /** Frames that asked before the engine told of them. */
  const expected = new Map<string, PromiseWithResolvers<void>>()

  engine.onUp((root) => {
    judged.clear()
    root.on('Fetch.requestPaused', async (paused) => {
      if (isBlank(paused.request.url)) return
      const { requestId } = paused
      const passes = judged.delete(keyOf(paused)) || (await allows(paused).catch(() => false))
      if (passes) root.send('Fetch.continueRequest', { requestId })
      else root.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    })
    holdRequests(root, { resourceType: 'Document' })
  })

  async function allows(paused: Paused) {
    const { frameId, request } = paused
    // The engine's own tools, which no page can open.
    if (request.url.startsWith('devtools:')) return true
    if (!gateOf(frameId)) await appearance(frameId)
    return gateOf(frameId)?.(paused) ?? false
  }

  function gateOf(frameId: string) {
    return [...gates].find(([page]) => page.frame(frameId))?.[1]
  }

  async function appearance(frameId: string) {
    const told = expected.get(frameId) ?? Promise.withResolvers<void>()
    expected.set(frameId, told)
    const limit = setTimeout(told.resolve, patience).unref()
    await told.promise
    clearTimeout(limit)
    expected.delete(frameId)
  }

  return {
    /** `allows` is asked about requests that none of the page's sessions has seen. */
    add({ page, events }: FeatureHost, allows: (paused: Paused) => boolean) {
      gates.set(page, allows)
      events.on('destroyed', () => gates.delete(page))
    },
    follow(session: Session) {
      session.on('Page.frameAttached', ({ frameId }) => expected.get(frameId)?.resolve())
    },
    /** The page's own hold has let it go: `continued` settles once the engine has taken that in. */
    letThrough(paused: Paused, continued: Promise<unknown>) {
      const key = keyOf(paused)
      judged.add(key)
      // Given up by the page meanwhile, it never comes here.
      continued.catch(() => judged.delete(key))
    },
  }
}

const keyOf = ({ networkId, request }: Paused) => `${networkId} ${request.url}`
