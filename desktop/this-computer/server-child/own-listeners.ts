import { subscribe } from 'node:diagnostics_channel'
import type { Server } from 'node:net'
import type { Child } from '../../../platform/children.ts'

// Loaded before anything listens, so that no port of this process is missed.
const ports = new Set<number>()
let target: Child | undefined

subscribe('tracing:net.server.listen:asyncEnd', (notice) => {
  const address = (notice as { server: Server }).server.address()
  if (!address || typeof address === 'string' || ports.has(address.port)) return
  ports.add(address.port)
  report()
})

/** The app's ports, and those of programs that it has started. */
export const ownListeners = (): readonly number[] => [...ports]

/** Tells this server, and from now on no other, which ports the app listens on: it keeps its bots' browsers off them. */
export function reportOwnListeners(child: Child) {
  target = child
  report()
}

/** Programs that the app has started listen on these. */
export function addOwnListeners(more: readonly number[]) {
  const before = ports.size
  for (const port of more) ports.add(port)
  if (ports.size > before) report()
}

function report() {
  try {
    target?.post({ type: 'marlzelk:own-listeners', ports: [...ports] })
  } catch {
    // The next child gets the whole list.
  }
}
