import type { Off } from '../events.ts'
import type { Hub, Sender } from '../hub.ts'
import { carried } from './values.ts'

type Handler = (from: Sender, ...values: unknown[]) => unknown

/** The hub, and the ways by which a page's bridge reaches it. */
export function createHub() {
  const answers = new Map<string, Handler>()
  const answersNow = new Map<string, Handler>()
  const ears = new Map<string, Set<{ run: Handler }>>()

  const hub: Hub = {
    answer: (channel, run) => claim(answers, channel, run),
    answerNow: (channel, run) => claim(answersNow, channel, run),
    hear(channel, run) {
      const ear = { run }
      const others = ears.get(channel) ?? new Set()
      ears.set(channel, others.add(ear))
      return () => void others.delete(ear)
    },
  }

  return {
    hub,
    async call(from: Sender, channel: string, values: readonly unknown[]): Promise<unknown> {
      const sent = carried(values)
      try {
        return carried(await handler(answers, channel)(from, ...sent))
      } catch (error) {
        throw failure(channel, error)
      }
    },
    callNow(from: Sender, channel: string, values: readonly unknown[]): unknown {
      const sent = carried(values)
      try {
        return carried(handler(answersNow, channel)(from, ...sent))
      } catch (error) {
        throw failure(channel, error)
      }
    },
    tell(from: Sender, channel: string, values: readonly unknown[]) {
      for (const { run } of [...(ears.get(channel) ?? [])]) run(from, ...carried(values))
    },
  }
}

function claim(handlers: Map<string, Handler>, channel: string, run: Handler): Off {
  if (handlers.has(channel)) throw new Error(`"${channel}" is answered already`)
  handlers.set(channel, run)
  return () => {
    if (handlers.get(channel) === run) handlers.delete(channel)
  }
}

function handler(handlers: Map<string, Handler>, channel: string): Handler {
  const run = handlers.get(channel)
  if (!run) throw new Error(`nobody answers "${channel}"`)
  return run
}

function failure(channel: string, error: unknown): Error {
  const { name, message } = error instanceof Error ? error : { name: 'Error', message: String(error) }
  return new Error(`Error invoking remote method '${channel}': ${name}: ${message}`)
}
