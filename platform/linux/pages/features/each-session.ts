import type { Session } from '../../engine/session.ts'

/** Sets something up in all of a page's sessions, those there and those to come, from the moment it is wanted. */
export function createEachSession(setUp: (session: Session) => void) {
  const sessions = new Set<Session>()
  let wanted = false
  return {
    add(session: Session) {
      sessions.add(session)
      session.onEnd(() => sessions.delete(session))
      if (wanted) setUp(session)
    },
    want() {
      if (wanted) return
      wanted = true
      for (const session of sessions) setUp(session)
    },
  }
}
