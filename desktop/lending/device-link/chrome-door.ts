import { readFile } from 'node:fs/promises'
import { connect } from 'node:net'
import { join } from 'node:path'
import type { IsAnothers } from '../../../platform/children.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { PORT_FILE, readPortFile } from '../jobs/mcp/own-ports.ts'
import { whyNotConnected } from './connection.ts'
import { guardBrowser } from './guard-browser.ts'
import type { StreamAnswer } from './link-mux.ts'

export interface ChromeDoor {
  open(): Promise<StreamAnswer>
}

/** The way into the first browser that runs on one of these profile folders and lets itself be driven. */
export function createChromeDoor(
  folders: readonly string[],
  { isAnothers = () => false, clock = realClock }: { readonly isAnothers?: IsAnothers; readonly clock?: Clock } = {},
): ChromeDoor {
  return {
    async open() {
      for (const folder of folders) {
        const target = readPortFile(await readFile(join(folder, PORT_FILE), 'utf8').catch(() => ''))
        // A browser leaves its file behind, and another user of this computer can take its port.
        if (!target || isAnothers('127.0.0.1', target.port)) continue
        const browser = connect({ host: '127.0.0.1', port: target.port, noDelay: true })
        const failed = await whyNotConnected(browser, clock)
        if (failed === 'refused') continue
        return failed ? { failed } : { socket: guardBrowser(browser, target) }
      }
      return { failed: 'no-chrome' }
    },
  }
}
