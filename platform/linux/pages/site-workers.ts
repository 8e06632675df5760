import type { Session } from '../engine/session.ts'
import type { KeptPage } from './page.ts'

/** Ends the workers of sites in this context that no page shows any more: they would go on for minutes, and notify the person. */
export async function endWorkers(root: Session, context: string, pages: ReadonlyMap<number, KeptPage>) {
  const isShown = (worker: string) =>
    [...pages.values()].some(({ page }) => URL.parse(page.url())?.origin === URL.parse(worker)?.origin)
  const { targetInfos } = await root
    .send('Target.getTargets', { filter: [{ type: 'service_worker' }] })
    .catch(() => ({ targetInfos: [] }))
  for (const { targetId, url, browserContextId } of targetInfos)
    if (browserContextId === context && !isShown(url)) root.send('Target.closeTarget', { targetId })
}
