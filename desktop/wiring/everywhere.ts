import type { Account } from './account.ts'
import type { Ground } from './ground.ts'
import type { wireLocalServer } from './local-server.ts'
import type { wireMainWindow } from './main-window.ts'
import type { wireSenders } from './senders.ts'
import type { wireSwitching } from './switching.ts'

/** What an area gets that joins: this computer, My Cloud, and the window that shows either. */
export interface Everywhere extends Ground {
  readonly localServer: ReturnType<typeof wireLocalServer>
  readonly mainWindow: ReturnType<typeof wireMainWindow>
  readonly senders: ReturnType<typeof wireSenders>
  readonly account: Account
  readonly switching: ReturnType<typeof wireSwitching>
}
