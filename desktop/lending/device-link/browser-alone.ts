import { spawn } from 'node:child_process'
import { Server, Socket } from 'node:net'
import type { DrivenBrowser } from '../jobs/mcp/own-ports.ts'
import { browserArguments } from './browser-program.ts'
import type { SiteEgress } from './egress.ts'
import { createSocksGate } from './socks-gate.ts'

export type BrowserAlone = ReturnType<typeof startAlone>

/**
 * Starts a browser in a network of its own: whoever drives it gets past no check, and no other program of this computer drives
 * it. Its start script hands over the port at which its pages ask for sites, and connections to the browser.
 */
export function startAlone(program: string, folder: string, egress: SiteEgress) {
  const child = spawn(program, browserArguments(folder), {
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    windowsHide: true,
  })
  const gate = createSocksGate(egress)
  const asked: ((way?: Socket) => void)[] = []
  child.on('message', (_, given) => {
    if (given instanceof Server && child.connected && !gate.server.listening) gate.server.listen(given)
    else asked.shift()?.(given instanceof Socket ? given : undefined)
  })
  child.on('disconnect', () => {
    for (const answer of asked.splice(0)) answer()
  })
  return {
    process: child,
    /** Nothing where the browser doesn't answer. */
    connect(driven: DrivenBrowser): Promise<Socket | undefined> {
      return new Promise((answer) => {
        if (!child.connected) return answer(undefined)
        asked.push(answer)
        child.send(driven, () => {})
      })
    },
    /** Its pages reach nothing from now on, and it ends once it has saved what it has. */
    close() {
      gate.close()
      if (child.connected) child.disconnect()
    },
  }
}
