import type { Page } from '../../../pages.ts'
import type { Session } from '../../engine/session.ts'
import type { Feature, FeatureHost } from '../feature.ts'

/** How large the page is drawn. */
export const look = ({ page, events, living }: FeatureHost): Feature<Pick<Page, 'zoom' | 'setZoom'>> => {
  let zoom = 1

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
        events.emit('zoomed', undefined)
      },
    },
    prepare(session, kind) {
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
