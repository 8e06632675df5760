import type { Child } from '../../../platform/children.ts'

/** Takes the server's private messages of the kinds that it owns. True for those, whatever came of them. */
export interface PrivateReceiver {
  readonly name: string
  receive(child: Child, message: unknown): boolean
}

/** Offers each message to the receivers in their order, up to the first that owns it. */
export function createPrivatePort({
  receivers,
  log,
}: {
  receivers: readonly PrivateReceiver[]
  log: (line: string) => void
}) {
  return (child: Child, message: unknown) => {
    try {
      receivers.some(({ receive }) => receive(child, message))
    } catch (error) {
      log(`desktop private sync rejected: ${(error as Error).message}`)
    }
  }
}
