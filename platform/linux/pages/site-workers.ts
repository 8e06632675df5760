import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { Session } from '../engine/session.ts'
import type { KeptPage } from './page.ts'

type Pages = ReadonlyMap<number, KeptPage>

/** Milliseconds in which a worker without its script has done with what woke it. */
const beginning = 1000

/** Ends the workers of sites in this context that no page shows any more: they would go on for minutes, and notify the person. */
export async function endWorkers(root: Session, context: string, pages: Pages) {
  const { targetInfos } = await root
    .send('Target.getTargets', { filter: [{ type: 'service_worker' }] })
    .catch(() => ({ targetInfos: [] }))
  for (const { targetId, url, browserContextId } of targetInfos)
    if (browserContextId === context && !isShown(url, pages)) root.send('Target.closeTarget', { targetId })
}

/**
 * Lets a worker that stands still at its start go on, if a page shows its site. A note that it left on the desktop would
 * wake it however long ago that was, also by merely going away. Ended at once, it would only begin anew for what woke it,
 * so it goes on without its script, which alone could hear of that.
 */
export async function beginWorker(
  root: Session,
  { sessionId, targetInfo: { targetId, url } }: Protocol.Target.AttachedToTargetEvent,
  pages: Pages,
) {
  const worker = root.below(sessionId)
  const isLeft = url.startsWith('http') && !isShown(url, pages)
  if (isLeft) {
    worker.on('Debugger.paused', () => {
      worker.send('Runtime.terminateExecution')
      worker.send('Debugger.resume')
    })
    worker.send('Debugger.enable')
    worker.send('Debugger.pause')
  }
  await worker.send('Runtime.runIfWaitingForDebugger').catch(() => {})
  if (isLeft) await sleep(beginning, undefined, { ref: false })
  // The engine ends none that is listened to.
  root.send('Target.detachFromTarget', { sessionId })
  if (isLeft) root.send('Target.closeTarget', { targetId })
}

function isShown(worker: string, pages: Pages): boolean {
  const origin = URL.parse(worker)?.origin ?? ''
  return [...pages.values()].some(({ page }) => page.shows(origin))
}
