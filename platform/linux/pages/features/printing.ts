import { setTimeout as sleep } from 'node:timers/promises'
import type { Session } from '../../engine/session.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { runInOwnWorld } from './own-world.ts'
import { pagePresses } from './page-presses.ts'

/** So often a page may have the person asked how to print it, without their having printed or pressed anything in it meanwhile. */
const most = 8
/** Nobody is kept from anything by dialogs that are so many milliseconds apart. */
const apart = 60_000
/** In so many milliseconds a document answers that isn't waiting for the dialog. */
const patience = 500

/**
 * Ends what has the person asked how to print it without end. Each dialog takes the keyboard as the last one closes, and
 * nobody would get to the app's menu.
 */
export const printing = ({ page }: FeatureHost): Feature => {
  const sessions = new Set<Session>()
  let asked = 0
  let last = 0
  page.onBody(({ surface }) => {
    surface.onDialog((agreed) => {
      // Whoever prints one invoice after the other wants each of them.
      agreed.then((yes) => {
        if (yes) asked = 0
      })
      const now = performance.now()
      asked = now - last > apart ? 1 : asked + 1
      last = now
      if (asked > most) void endAsking([...sessions])
    })
  })
  return {
    operations: {},
    prepare(session) {
      sessions.add(session)
      session.onEnd(() => sessions.delete(session))
      runInOwnWorld(session, 'printing', `${pagePresses}\nonPress(() => tell(''))`, () => {
        asked = 0
      })
    },
  }
}

/** Whoever asks stands still. Where everybody answers, a frame asked that is gone again. */
async function endAsking(sessions: readonly Session[]) {
  const answers = await Promise.all(sessions.map(answersInTime))
  const asking = sessions.filter((_, at) => !answers[at])
  for (const session of asking.length ? asking : sessions) session.send('Page.crash')
}

function answersInTime(session: Session) {
  const answer = session.send('Runtime.evaluate', { expression: '0' }).then(
    () => true,
    () => true,
  )
  return Promise.race([answer, sleep(patience, false, { ref: false })])
}
