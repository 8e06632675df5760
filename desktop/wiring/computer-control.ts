import { onFirstUse } from '../ground/first-use.ts'
import { reasonOf } from '../ground/steps.ts'
import { answerArea } from '../pages/senders/channel-rows.ts'
import { localOnly } from '../pages/senders/local-origin.ts'
import type { ComputerControlNeeds } from './open-computer-control.ts'

/** The driver's own end may take longer; it goes on by itself. */
const STOP_MS = 2_500
const PLATFORMS = ['darwin', 'win32', 'linux']

/** Bots see and drive this computer's screen, once the person has turned that on. */
export function wireComputerControl(needs: ComputerControlNeeds) {
  const { shell, isRemoteClient, log } = needs
  const { open, opened, opening } = onFirstUse(async () => {
    const { openComputerControl } = await import('./open-computer-control.ts')
    return openComputerControl(needs)
  })
  answerArea(shell.hub, {
    guard: localOnly,
    open: async () => (await open()).control,
    answers: {
      'cua:connection': (control) => control.connection(),
      'cua:permissions': (control) => control.permissions(),
      'cua:linux-status': (control) => control.status(),
      'cua:linux-enable': (control) => control.enable(),
      'cua:linux-disable': (control) => control.disable(),
      'cua:linux-retry': (control) => control.retry(),
    },
  })

  return {
    connection: () => opened()?.control.connection(),
    /** For whoever lends the screen. */
    screen: async () => (await open()).screen,
    async start() {
      if (isRemoteClient() || !PLATFORMS.includes(process.platform)) return
      await open()
        .then(({ control }) => control.start())
        .catch((error) => log(`[cua] start failed: ${reasonOf(error)}`))
    },
    stop: { name: 'computer control', run: async () => (await opening())?.control.stop(), limitMs: STOP_MS },
  }
}
