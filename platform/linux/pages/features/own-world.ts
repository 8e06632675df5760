import type { Session } from '../../engine/session.ts'

/** The name of the world that the features' scripts share. */
export const ownWorld = 'features'

/** Where a message of a script comes from. */
export interface Teller {
  /** The engine's id of its frame. */
  readonly frame: string
  readonly context: number
}

/**
 * Runs a script in every document of a session, now and later, in a world that pages can neither see nor reach. What
 * the script tells, by a function named so, is heard here.
 */
export function runInOwnWorld(
  session: Session,
  name: string,
  script: string,
  heard: (message: unknown, from: Teller) => void,
) {
  const frames = framesByContext(session)
  session.on('Runtime.bindingCalled', ({ name: called, payload, executionContextId: context }) => {
    const frame = frames.get(context)
    if (called === name && frame) heard(JSON.parse(payload), { frame, context })
  })
  session.send('Runtime.addBinding', { name, executionContextName: ownWorld })
  session.send('Page.addScriptToEvaluateOnNewDocument', {
    worldName: ownWorld,
    runImmediately: true,
    source: `{
      const tell = (message) => ${name}(JSON.stringify(message))
      const addEventListener = (document.listen ??= ${lasting})
      ${script}
    }`,
  })
}

/**
 * A page that calls `document.open()` takes all listeners off its window. The scripts' own are back before anything is
 * dispatched there, though behind those that the page adds in the same breath.
 */
const lasting = /* js */ `(() => {
  const all = []
  new MutationObserver(() => {
    for (const listener of all) window.addEventListener(...listener)
  }).observe(document, { childList: true })
  return (...listener) => {
    if (!listener[2]?.once) all.push(listener)
    window.addEventListener(...listener)
  }
})()`

const known = new WeakMap<Session, Map<number, string>>()

/** The engine tells of each context once only, so this must begin with the session. */
function framesByContext(session: Session): ReadonlyMap<number, string> {
  const there = known.get(session)
  if (there) return there
  const frames = new Map<number, string>()
  known.set(session, frames)
  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.name === ownWorld) frames.set(context.id, context.auxData.frameId)
  })
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => frames.delete(executionContextId))
  session.on('Runtime.executionContextsCleared', () => frames.clear())
  return frames
}
