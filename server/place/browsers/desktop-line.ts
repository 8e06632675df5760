import {
  type PaneToMain,
  type PaneToServer,
  paneMessageToServer,
} from '../../../desktop/viewers/browser-panes/browser-pane-wire.ts'
import { isPaneMessage, PANE_MESSAGE } from '../../../desktop/viewers/browser-panes/pane-message.ts'

type Without<Message, Key extends string> = Message extends unknown ? Omit<Message, Key> : never
type Question = Without<Extract<PaneToMain, { op: 'create' | 'cdp' | 'set-cookies' }>, 'req'>
export type Told<Op extends PaneToServer['op']> = Extract<PaneToServer, { op: Op }>
type Answer = Told<'created' | 'answer' | 'cookies-set'>

const ANSWERS: readonly string[] = ['created', 'answer', 'cookies-set']
const isAnswer = (message: PaneToServer): message is Answer => ANSWERS.includes(message.op)

/** What the desktop that started this server is told, asked and heard about the bots' browsers, which are its pages. */
export function createDesktopLine({
  send,
  hear,
}: {
  send: (message: object) => void
  /** Hears all but the answers to questions. */
  hear: (message: PaneToServer) => void
}) {
  const asked = new Map<number, (answer: Answer) => void>()
  let last = 0
  const post = (message: PaneToMain) => send({ type: PANE_MESSAGE, ...message })

  return {
    post,
    /** Settles with the answer. Fails with what the desktop or the page says against it. */
    async ask(question: Question): Promise<Answer> {
      last += 1
      const req = last
      const answer = await new Promise<Answer>((done) => {
        asked.set(req, done)
        post({ ...question, req } as PaneToMain)
      })
      if (answer.op === 'answer' && answer.error) throw new Error(answer.error.message)
      return answer
    },
    /** True for what is about browsers. */
    take(raw: unknown): boolean {
      if (!isPaneMessage(raw)) return false
      const message = paneMessageToServer(raw)
      if (message && isAnswer(message)) {
        asked.get(message.req)?.(message)
        asked.delete(message.req)
      } else if (message) hear(message)
      return true
    },
  }
}
