import type { Page } from '../../../pages.ts'
import type { Session } from '../../engine/session.ts'
import type { Feature, FeatureHost } from '../feature.ts'

/** How large the page is drawn, and what it tells servers it is. */
export const look = ({ page, living }: FeatureHost): Feature<Pick<Page, 'zoom' | 'setZoom' | 'setUserAgent'>> => {
  const sessions = new Set<Session>()
  let zoom = 1
  let userAgent: string | undefined

  return {
    operations: {
      zoom() {
        living()
        return zoom
      },
      setZoom(factor) {
        living()
        zoom = factor
        page
          .session()
          .then(magnify)
          .catch(() => {})
      },
      setUserAgent(value) {
        living()
        userAgent = value
        for (const session of sessions) session.send('Emulation.setUserAgentOverride', { userAgent: value })
      },
    },
    prepare(session, kind) {
      sessions.add(session)
      session.onEnd(() => sessions.delete(session))
      if (userAgent !== undefined) session.send('Emulation.setUserAgentOverride', { userAgent })
      if (kind === 'page' && zoom !== 1) magnify(session).catch(() => {})
    },
  }

  async function magnify(session: Session) {
    session.send('Emulation.clearDeviceMetricsOverride')
    if (zoom === 1) return
    const { result } = await session.send('Runtime.evaluate', { expression: 'devicePixelRatio' })
    // Without a size of its own the page goes on following its window.
    const size = { width: 0, height: 0, mobile: false }
    await session.send('Emulation.setDeviceMetricsOverride', {
      ...size,
      deviceScaleFactor: zoom * result.value,
      scale: zoom,
    })
  }
}
