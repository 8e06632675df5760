import { setTimeout as sleep } from 'node:timers/promises'
import type { Surface } from '../../display/surface.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { createEachSession } from './each-session.ts'

/**
 * Tells when the page stops answering, and when it answers again. It is only asked while something waits for it: a
 * call that takes long, or a press of the person's. Without a listener nobody looks.
 */
export const health =
  ({ patience }: { patience: number }) =>
  ({ page, events }: FeatureHost): Feature => {
    let surface: Surface | undefined
    let asking = false
    const calls = createEachSession((session) =>
      session.onSend((answered) => {
        const limit = setTimeout(ask, patience).unref()
        answered.catch(() => {}).finally(() => clearTimeout(limit))
      }),
    )
    const begin = () => {
      calls.want()
      page.onBody((body) => {
        surface = body.surface
        surface.onPress(ask)
      })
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
      const answer = page.session().then((session) => session.send('Runtime.evaluate', { expression: '0' }))
      const inTime = () => Promise.race([answer.then(() => true), sleep(patience, false, { ref: false })])
      try {
        if (await inTime()) return
        // A page stands still while the person is asked how to print it. One that has them asked without end hangs, too.
        const dialog = surface?.dialog()
        await dialog
        if (dialog && (await inTime())) return
        events.emit('hung', undefined)
        await answer
        events.emit('back-again', undefined)
      } catch {
        // Gone, which is told elsewhere.
      } finally {
        asking = false
      }
    }
  }
