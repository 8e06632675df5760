import type { Engine } from '../../engine/engine.ts'
import type { Session } from '../../engine/session.ts'

/** Whatever asks for something: pages, those inside them, and workers, of which some belong to no page. */
const filter = ['page', 'iframe', 'worker', 'shared_worker', 'service_worker'].map((type) => ({ type }))
const nobody = { latency: 0, downloadThroughput: -1, uploadThroughput: -1, offline: true }

/**
 * Has what is asked for at one address fail, as if nobody were there. The engine's pauses would let WebSockets pass; what a
 * link saves is for them alone, since the engine doesn't count it as a page's.
 */
export function createKeptFrom({ engine }: { engine: Pick<Engine, 'root'> }) {
  const sessions = new Set<Session>()
  let unreachable: string | undefined
  let letAllGo: (() => void) | undefined

  function apply(session: Session) {
    const urlPattern = unreachable?.replace(/^\w+/, '*')
    session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 })
    session.send('Network.emulateNetworkConditionsByRule', {
      matchedNetworkConditions: urlPattern ? [{ urlPattern: `${urlPattern}/*`, ...nobody }] : [],
    })
  }

  /** By a session of its own, with which all ends that it was told. */
  function keepAll() {
    const keeping = engine.root().then(async (root) => {
      const { sessionId } = await root.send('Target.attachToBrowserTarget')
      follow(root.below(sessionId))
      return () => void root.send('Target.detachFromTarget', { sessionId })
    })
    // An engine that ended meanwhile asks for nothing.
    keeping.catch(() => {})
    return () =>
      void keeping.then(
        (end) => end(),
        () => {},
      )
  }

  function follow(session: Session) {
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const below = session.below(sessionId)
      apply(below)
      follow(below)
      below.send('Runtime.runIfWaitingForDebugger')
    })
    session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter })
  }

  return {
    keepFrom(origin: string | undefined) {
      if (origin === unreachable) return
      unreachable = origin
      for (const session of sessions) apply(session)
      letAllGo?.()
      letAllGo = origin ? keepAll() : undefined
    },
    isFrom: (url: string) => unreachable !== undefined && URL.parse(url)?.origin === unreachable,
    follow(session: Session, kind: 'page' | 'frame') {
      sessions.add(session)
      session.onEnd(() => sessions.delete(session))
      if (!unreachable) return
      apply(session)
      if (kind === 'frame') return
      // It may be another engine's.
      letAllGo?.()
      letAllGo = keepAll()
    },
  }
}
