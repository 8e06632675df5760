import { createEmitter } from '../emitter.ts'
import type { Debugger } from '../pages.ts'

type Command = { readonly method: string; readonly params: object; readonly session: string }

/** A page's debugging protocol: a test answers its commands and raises its messages. */
export function createDebugger() {
  const events = createEmitter<{ message: Command; detached: { reason: string } }>()
  const commands: Command[] = []
  let answer: (command: Command) => object | Promise<object> = () => ({})
  let attached = false

  const debug: Debugger = {
    async attach() {
      attached = true
    },
    detach() {
      attached = false
    },
    async command(method, params = {}, session = '') {
      if (!attached) throw new Error('the debugger is not attached')
      const command = { method, params, session }
      commands.push(command)
      return answer(command)
    },
    on: events.on,
  }

  const end = (reason: string) => {
    if (!attached) return
    attached = false
    events.emit('detached', { reason })
  }
  return {
    debug,
    end,
    hands: {
      commands,
      answer(run: typeof answer) {
        answer = run
      },
      tell(method: string, params: object = {}, session = '') {
        if (attached) events.emit('message', { method, params, session })
      },
    },
  }
}
