import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Frame } from '../../pages.ts'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import type { Question } from './question.ts'

/** Who asks, as the engine tells it. */
export interface Asker {
  readonly page: EnginePage
  readonly frame: Frame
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

  async function hear(page: EnginePage, session: Session, world: number, payload: string) {
    // Loaded with the first question: the engine starts sooner without it.
    const { readQuestion } = await import('./question.ts')
    const question = readQuestion(payload)
    if (!question) return
    const id = await frameOf(session, world)
    const frame = id && page.frame(id)
    const given = frame
      ? await answer(question, { page, frame, gesture: () => activated(session, id) }).catch((error) =>
          log(`${question.what} refused: ${error.message}`),
        )
      : false
    const detail = JSON.stringify(JSON.stringify({ id: question.id, answer: given }))
    session.send('Runtime.evaluate', {
      contextId: world,
      expression: `void navigation.dispatchEvent(new CustomEvent('${binding}', { detail: ${detail} }))`,
    })
  }

  return (page: EnginePage, session: Session) => {
    script ??= readScript(binding)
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

/** The engine's id of the frame that a script world belongs to. A page can't replace `document`. */
async function frameOf(session: Session, world: number): Promise<string | undefined> {
  try {
    const { result } = await session.send('Runtime.evaluate', { contextId: world, expression: 'document' })
    const { node } = await session.send('DOM.describeNode', { objectId: result.objectId ?? '', depth: 1 })
    session.send('Runtime.releaseObject', { objectId: result.objectId ?? '' })
    return node.children?.find(({ frameId }) => frameId)?.frameId
  } catch {
    return // the frame went on to another document
  }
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
