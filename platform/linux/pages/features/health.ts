import type { Feature, FeatureHost } from '../feature.ts'
import { createEachSession } from './each-session.ts'

/**
 * Tells when the page stops answering, and when it answers again. It is only asked while something waits for it: a
 * call that takes long, or a press of the person's. Without a listener nobody looks.
 */
export const health =
  ({ patience }: { patience: number }) =>
  ({ page, events }: FeatureHost): Feature => {
    let asking = false
    const calls = createEachSession((session) =>
      session.onSend((answered) => {
        const limit = setTimeout(ask, patience).unref()
        answered.catch(() => {}).finally(() => clearTimeout(limit))
      }),
    )
    const begin = () => {
      calls.want()
      page.onBody(({ surface }) => surface.onPress(ask))
    }
    events.whenHeard('hung', begin)

    return {
      operations: {},
      prepare(session, kind) {
        if (kind === 'page') calls.add(session)
      },
    }

    async function ask() {
      if (asking) return
      asking = true
      let hung = false
      const limit = setTimeout(() => {
        hung = true
        events.emit('hung', undefined)
      }, patience).unref()
      try {
        const session = await page.session()
        await session.send('Runtime.evaluate', { expression: '0' })
        if (hung) events.emit('back-again', undefined)
      } catch {
        // Gone, which is told elsewhere.
      } finally {
        clearTimeout(limit)
        asking = false
      }
    }
  }
