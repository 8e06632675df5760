import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Frame } from '../../pages.ts'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { scriptWorlds } from '../pages/script-worlds.ts'
import type { Question } from './question.ts'

/** Who asks, as the engine tells it. */
export interface Asker {
  readonly page: EnginePage
  readonly frame: Frame
  /** Of the document that asks: the frame's next one has another. */
  readonly world: string
  /** Whether the person acted on the page just now. */
  gesture(): Promise<boolean>
}

/** So many questions of a page are heard at once. One that asks without end would fill this process's memory. */
const most = 100

/** Hears what pages want to be allowed, which the engine's protocol has no event for. */
export function createAsks({
  answer,
  log,
}: {
  answer(question: Question, asker: Asker): Promise<unknown>
  log: (line: string) => void
}) {
  const binding = `ask${randomBytes(8).toString('hex')}`
  let script: string | undefined

  async function hear(page: EnginePage, session: Session, context: number, payload: string) {
    const worlds = scriptWorlds(session)
    const world = worlds.get(context)
    // Loaded with the first question: the engine starts sooner without it.
    const { readQuestion } = await import('./question.ts')
    const question = readQuestion(payload)
    if (!question || !world || worlds.get(context) !== world) return
    const frame = page.frame(world.frame)
    const given = frame
      ? await answer(question, { page, frame, world: world.id, gesture: () => activated(session, world.frame) }).catch(
          (error) => log(`${question.what} refused: ${error.message}`),
        )
      : false
    const expression = `${binding}Answer(${question.id}, ${JSON.stringify(given)})`
    // Until the page has it, the question counts as open.
    await session.send('Runtime.evaluate', { uniqueContextId: world.id, expression }).catch(() => {})
  }

  return (page: EnginePage, session: Session) => {
    script ??= readScript(binding)
    scriptWorlds(session)
    let open = 0
    session.on('Runtime.bindingCalled', async ({ name, payload, executionContextId }) => {
      if (name !== binding || open === most) return
      open += 1
      await hear(page, session, executionContextId, payload).finally(() => {
        open -= 1
      })
    })
    session.send('Runtime.addBinding', { name: binding })
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: script, runImmediately: true })
  }
}

function readScript(binding: string) {
  const text = readFileSync(new URL('./page-asks.js', import.meta.url), 'utf8')
  return `(${text.slice(text.indexOf(';(binding)') + 1)})('${binding}')`
}

/** Read in a world of its own, where the page can't have replaced what tells it. */
async function activated(session: Session, frameId: string): Promise<boolean> {
  const { executionContextId } = await session.send('Page.createIsolatedWorld', { frameId })
  const { result } = await session.send('Runtime.evaluate', {
    contextId: executionContextId,
    expression: 'navigator.userActivation.isActive',
  })
  return result.value === true
}
