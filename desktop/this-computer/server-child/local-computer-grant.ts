import type { Child } from '../../../platform/children.ts'

const LOCAL_COMPUTER_GRANT = 'marlzelk:local-computer'

function localComputerGrantMessage(connection: unknown) {
  const isRecord = typeof connection === 'object' && !Array.isArray(connection)
  return { type: LOCAL_COMPUTER_GRANT, connection: isRecord ? connection : null }
}

/** Hands the current server, and no other process, the way to the driver that sees and drives this computer. */
export function createLocalComputerGrant({
  connection,
  log = () => {},
}: {
  connection: () => unknown
  log?: (line: string) => void
}) {
  let target: Child | undefined
  let isCurrent: (child: Child) => boolean = () => false

  return Object.freeze({
    attach(child: Child, current?: (child: Child) => boolean) {
      target = child
      isCurrent = current ?? (() => true)
      send()
    },
    changed: send,
  })

  function send() {
    if (!target || !isCurrent(target)) return
    try {
      target.post(localComputerGrantMessage(connection()))
    } catch (error) {
      log(`local computer grant failed: ${(error as Error).message}`)
    }
  }
}
