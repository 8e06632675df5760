import { randomUUID } from 'node:crypto'
import { drawMutationToken } from '../../this-computer/server-child/desktop-mutation-token.ts'

/** What holds for one launch: drawn or decided once, and known to every part that asks. */
export const createLaunchState = () => ({
  id: randomUUID(),
  companionToken: drawMutationToken(),
  /** Started by the system, out of sight; over with the first main window. */
  hiddenStart: false,
  /** From the first request to quit on: nothing new begins. */
  quitting: false,
})
export type LaunchState = ReturnType<typeof createLaunchState>
