import { onFirstUse } from '../ground/first-use.ts'
import { reasonOf } from '../ground/steps.ts'
import { answerRows } from '../pages/senders/channel-rows.ts'
import { localOnly } from '../pages/senders/local-origin.ts'
import type { ComputerControlNeeds } from './open-computer-control.ts'

/** The driver's own end may take longer; it goes on by itself. */
const STOP_MS = 2_500
const PLATFORMS = ['darwin', 'win32', 'linux']
const CHANNELS = {
  'cua:connection': 'connection',
  'cua:permissions': 'permissions',
  'cua:linux-status': 'status',
  'cua:linux-enable': 'enable',
  'cua:linux-disable': 'disable',
  'cua:linux-retry': 'retry',
} as const

/** Bots see and drive this computer's screen, once the person has turned that on. */
export function wireComputerControl(needs: ComputerControlNeeds) {
  const { shell, isRemoteClient, log } = needs
  const { open, opened, opening } = onFirstUse(async () => {
    const { openComputerControl } = await import('./open-computer-control.ts')
    return openComputerControl(needs)
  })
  answerRows(
    shell.hub,
    Object.entries(CHANNELS).map(([channel, name]) => ({
      channel,
      guard: localOnly,
      answer: async () => (await open()).control[name](),
    })),
  )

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
