import type { Session } from '../../engine/session.ts'
import { type ScriptWorld, scriptWorlds } from '../script-worlds.ts'

/** The name of the world that the features' scripts share. */
export const ownWorld = 'features'

/**
 * Runs a script in every document of a session, now and later, in a world that pages can neither see nor reach. What
 * the script tells, by a function named so, is heard here.
 */
export function runInOwnWorld(
  session: Session,
  name: string,
  script: string,
  heard: (message: unknown, from: ScriptWorld) => unknown,
) {
  const worlds = scriptWorlds(session)
  session.on('Runtime.bindingCalled', async ({ name: called, payload, executionContextId }) => {
    const from = worlds.get(executionContextId)
    // The document may be gone by the time that it gets an answer, which must not end the app.
    if (called === name && from?.name === ownWorld) await heard(JSON.parse(payload), from)
  })
  session.send('Runtime.addBinding', { name, executionContextName: ownWorld })
  beginInOwnWorld(session, `const tell = (message) => ${name}(JSON.stringify(message))\n${script}`)
}

/** The same for a script that has nothing to tell. */
export function beginInOwnWorld(session: Session, script: string) {
  const source = `{
    const addEventListener = (document.listen ??= ${lasting})
    ${script}
  }`
  session.send('Page.addScriptToEvaluateOnNewDocument', { worldName: ownWorld, runImmediately: true, source })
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
