import { randomUUID } from 'node:crypto'
import type { Feature } from '../feature.ts'
import { runInOwnWorld } from './own-world.ts'
import { pagePresses } from './page-presses.ts'

/**
 * Lets a page ask for a security key once, and again after the person has used theirs or pressed something in it. Refused,
 * the engine's question would come back without end, and nobody get to the page under it.
 */
export const securityKeys = (): Feature => {
  let asked = false
  return {
    operations: {},
    prepare(session) {
      const way = randomUUID()
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${inPage})('${way}')`,
        runImmediately: true,
      })
      runInOwnWorld(
        session,
        'securityKeys',
        `const way = '${way}'\n${between}`,
        (question, { id: uniqueContextId }) => {
          const may = !asked
          asked = question !== 'press'
          if (!asked) return
          const expression = `answerKey(${JSON.stringify(`${may} ${question}`)})`
          session.send('Runtime.evaluate', { uniqueContextId, expression })
        },
      )
    },
  }
}

/** Keeps to what it found at first: the page may put something else in place of all that it sees. */
const inPage = /* js */ `(way) => {
  const container = globalThis.CredentialsContainer?.prototype
  if (!container) return
  const { CustomEvent, DOMException, Object, Promise } = globalThis
  const { create } = Object
  const { apply } = Reflect
  const { then } = Promise.prototype
  const [listen, tell] = [addEventListener.bind(globalThis), dispatchEvent.bind(globalThis)]
  let last = 0
  const ask = (native, self, given) => {
    const wish = given[0]
    if (wish !== Object(wish)) return apply(native, self, given)
    // Read once: the engine could find something else there.
    const { publicKey, mediation } = wish
    given = [create(wish, { publicKey: { value: publicKey }, mediation: { value: mediation } })]
    if (!publicKey || mediation === 'conditional') return apply(native, self, given)
    last += 1
    const id = last
    return new Promise((done, fail) => {
      listen(way + 'true ' + id, () => {
        const answer = apply(native, self, given)
        // One sign-in can take a key more than once.
        apply(then, answer, [(key) => key && tell(new CustomEvent(way, { detail: 'press' })), () => {}])
        done(answer)
      })
      listen(way + 'false ' + id, () => fail(new DOMException('Press something to be asked again.', 'NotAllowedError')))
      tell(new CustomEvent(way, { detail: id }))
    })
  }
  for (const name of ['get', 'create']) container[name] = new Proxy(container[name], { apply: ask })
}`

/** Runs out of the page's reach. Presses in the engine's own question don't come here. */
const between = /* js */ `
${pagePresses}
onPress(() => tell('press'))
addEventListener(way, ({ detail }) => tell(detail))
globalThis.answerKey = (answer) => void dispatchEvent(new CustomEvent(way + answer))`
