import type { Session } from '../../engine/session.ts'
import type { Feature } from '../feature.ts'

/** All pages follow the desktop where the engine doesn't see that it turns dark or light. */
export function preferredColors(onUnseen: (run: (dark: boolean) => void) => void) {
  const sessions = new Set<Session>()
  let features: { name: string; value: string }[] | undefined
  const wear = (session: Session) => session.send('Emulation.setEmulatedMedia', { features }).catch(() => {})
  onUnseen((dark) => {
    features = [{ name: 'prefers-color-scheme', value: dark ? 'dark' : 'light' }]
    for (const session of sessions) wear(session)
  })
  return (): Feature => ({
    operations: {},
    prepare(session) {
      sessions.add(session)
      session.onEnd(() => sessions.delete(session))
      if (features) wear(session)
    },
  })
}
