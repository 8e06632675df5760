import { CloudAsleepError } from '../cloud/clouds/power-gate.ts'
import { reasonOf } from '../ground/steps.ts'
import { NoAnswerError, SyncAuthError, SyncHttpError } from './sync-client.ts'

/** What one side of a line does for the other. Values are copied on their way. */
// biome-ignore lint/suspicious/noExplicitAny: each side names the values of its own
type Work = Readonly<Record<string, (...values: any[]) => unknown>>

export type Ask<Theirs extends Work> = <Name extends keyof Theirs & string>(
  name: Name,
  ...values: Parameters<Theirs[Name]>
) => Promise<Awaited<ReturnType<Theirs[Name]>>>

type Message =
  | { readonly id: number; readonly ask: string; readonly values: readonly unknown[] }
  | { readonly id: number; readonly value: unknown }
  | { readonly id: number; readonly failure: Failure }
interface Failure {
  readonly name: string
  readonly message: string
  readonly status?: number
  readonly body?: unknown
}

/** Two processes that ask each other for work, over whatever carries their messages. */
export function createLine<Theirs extends Work>({ post, mine }: { post: (message: Message) => void; mine: Work }) {
  const waiting = new Map<number, PromiseWithResolvers<unknown>>()
  let count = 0
  let over: Error | undefined

  async function answer(id: number, ask: string, values: readonly unknown[]) {
    const said = await Promise.try(async () => ({ value: await mine[ask]?.(...values) })).catch((error) => {
      const { name, status, body } = Object(error)
      return { failure: { name: String(name), message: reasonOf(error), status, body } }
    })
    if (!over) post({ id, ...said })
  }

  return {
    ask: ((name, ...values) => {
      if (over) return Promise.reject(over)
      count += 1
      const asked = Promise.withResolvers<unknown>()
      waiting.set(count, asked)
      post({ id: count, ask: name, values })
      return asked.promise
    }) as Ask<Theirs>,
    hear(message: unknown) {
      const { id, ...said } = message as Message
      if ('ask' in said) return void answer(id, said.ask, said.values)
      const asked = waiting.get(id)
      waiting.delete(id)
      if ('failure' in said) asked?.reject(revive(said.failure))
      else asked?.resolve(said.value)
    },
    /** Nobody is there any more. */
    end(why: Error) {
      over = why
      for (const { reject } of waiting.values()) reject(why)
      waiting.clear()
    },
  }
}

/** Whoever asked tells failures apart by their kind. */
function revive({ name, message, status = 0, body }: Failure): Error {
  if (name === 'CloudAsleepError') return new CloudAsleepError()
  if (name === 'SyncAuthError') return new SyncAuthError()
  if (name === 'SyncHttpError') return new SyncHttpError(status, body)
  if (name === 'NoAnswerError') return new NoAnswerError(message)
  return new Error(message)
}
