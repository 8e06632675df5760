import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import type { Off } from '../../events.ts'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** One end of the engine's protocol: the engine as a whole, a page, or a frame in a process of its own. */
export interface Session {
  /** Empty for the engine as a whole. */
  readonly id: string
  /** Commands reach the engine in the order they were sent, so few need waiting for. A failure nobody waits for is dropped. */
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']>
  on<Method extends keyof Events>(method: Method, run: (...params: Events[Method]) => void): Off
  /** Everything that arrives, in order. */
  onAny(run: (method: string, params: object) => void): Off
  /** Told of each command sent, with its answer to come. */
  onSend(run: (answered: Promise<unknown>) => void): Off
  /** A session that the engine opened below this one. */
  below(id: string): Session
  /**
   * Ends it, with all below it, for everybody here. The engine keeps to what it was told there, and is still told more by
   * what this answers.
   */
  leave(): Session
  ended(): boolean
  onEnd(run: () => void): Off
}

/** The engine refused a command. `code` is its own number. */
export class CommandError extends Error {
  override readonly name = 'CommandError'
  readonly code: number
  constructor(message: string, code: number) {
    super(message)
    this.code = code
  }
}
