import { setTimeout as sleep } from 'node:timers/promises'
import type { Session } from '../../engine/session.ts'
import type { Feature, FeatureHost } from '../feature.ts'

/**
 * Before a page is left or loaded again, the engine asks each document in it, and waits for as long as that takes. So a
 * frame that hangs then, such as an app in a chat, runs no more.
 */
export const hangingFrames =
  ({ patience }: { patience: number }) =>
  ({ page, events }: FeatureHost): Feature => {
    const frames = new Set<Session>()
    events.on('started', async ({ frame, inPlace }) => {
      if (!frame.main || inPlace) return
      const left = [...frames]
      await sleep(patience / 2, undefined, { ref: false })
      for (const session of left) if (frames.has(session)) void letGo(session)
    })

    return {
      operations: {},
      prepare(session, kind) {
        if (kind !== 'frame') return
        frames.add(session)
        session.onEnd(() => frames.delete(session))
      },
    }

    async function letGo(session: Session) {
      const answer = session.send('Runtime.evaluate', { expression: '0' }).catch(() => true)
      const answers = await Promise.race([answer, sleep(patience / 2, false, { ref: false })])
      // The page stays where it was to save a file.
      if (answers || !page.alive() || !page.loading()) return
      // The order to end its process would wait for it as well.
      session.send('Emulation.setScriptExecutionDisabled', { value: true })
      session.send('Runtime.terminateExecution')
      // The page may stay after all, as for a slow download.
      const off = events.on('stopped', () => {
        off()
        if (frames.has(session)) session.send('Emulation.setScriptExecutionDisabled', { value: false })
      })
    }
  }
