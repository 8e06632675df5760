import type { Child } from '../../../platform/children.ts'
import type { Clock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { PaneToMain, PaneToServer } from './browser-pane-wire.ts'
import { PANE_MESSAGE } from './pane-message.ts'

type Op = PaneToMain['op']
type Without<Message, Key extends string> = Message extends unknown ? Omit<Message, Key> : never
type Question = Without<Extract<PaneToServer, { req: number }>, 'req'>
type Answer<Expected extends Op = Op> = Extract<PaneToMain, { op: Expected }>

interface Asked {
  readonly expects: Op
  answer(message: PaneToMain | undefined): void
}

/** The line to this computer's server, whichever that is now. */
export type ServerLine = ReturnType<typeof createServerLine>

export function createServerLine({ clock, log }: { clock: Clock; log: Log }) {
  const asked = new Map<number, Asked>()
  let server: Child | undefined
  let lastRequest = 0

  const line = {
    server: () => server,
    take(child: Child) {
      server = child
      line.post({ op: 'hello' })
    },
    post(message: PaneToServer) {
      try {
        server?.post({ type: PANE_MESSAGE, ...message })
      } catch (error) {
        log(`browser pane: could not reach the server: ${reasonOf(error)}`)
      }
    },
    /** Nothing where no server is there, or none answers in time. */
    async ask<Expected extends Op>(question: Question, expects: Expected, ms: number) {
      if (!server) return undefined
      lastRequest += 1
      const req = lastRequest
      const { promise, resolve } = Promise.withResolvers<PaneToMain | undefined>()
      const stopTimer = clock.after(ms, () => resolve(undefined))
      asked.set(req, { expects, answer: resolve })
      line.post({ ...question, req } as PaneToServer)
      const answer = await promise
      stopTimer()
      asked.delete(req)
      return answer as Answer<Expected> | undefined
    },
    /** An answer came. One that nobody waits for is dropped. */
    answered(message: Extract<PaneToMain, { req: number }>) {
      const question = asked.get(message.req)
      if (question?.expects === message.op) question.answer(message)
    },
    /** Nobody will answer these any more. */
    giveUp(expects: Op) {
      for (const question of asked.values()) if (question.expects === expects) question.answer(undefined)
    },
  }
  return line
}
