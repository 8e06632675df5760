import type { Page } from '../../../pages.ts'
import type { Session } from '../../engine/session.ts'
import type { Feature, FeatureHost } from '../feature.ts'

/** Has what a page asks for at one address fail, as if nobody were there. The engine's pauses would let WebSockets pass. */
export const keptFrom = ({ living }: FeatureHost): Feature<Pick<Page, 'keepFrom'>> => {
  const sessions = new Set<Session>()
  let unreachable: string | undefined

  function apply(session: Session) {
    const nobody = { latency: 0, downloadThroughput: -1, uploadThroughput: -1, offline: true }
    const urlPattern = unreachable?.replace(/^\w+/, '*')
    session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 })
    session.send('Network.emulateNetworkConditionsByRule', {
      matchedNetworkConditions: urlPattern ? [{ urlPattern: `${urlPattern}/*`, ...nobody }] : [],
    })
  }

  return {
    operations: {
      keepFrom(origin) {
        living()
        unreachable = origin
        for (const session of sessions) apply(session)
      },
    },
    prepare(session) {
      sessions.add(session)
      session.onEnd(() => sessions.delete(session))
      if (unreachable) apply(session)
    },
  }
}
