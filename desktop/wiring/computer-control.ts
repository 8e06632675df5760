import { onFirstUse } from '../ground/first-use.ts'
import { reasonOf } from '../ground/steps.ts'
import { createScreenControl } from '../lending/computer-control/screen/screen-control.ts'
import { answerRows } from '../pages/senders/channel-rows.ts'
import { localOnly } from '../pages/senders/local-origin.ts'
import type { Everywhere } from './everywhere.ts'
import type { Ground } from './ground.ts'

/** The driver's own end may take longer; it goes on by itself. */
const STOP_MS = 2_500
const PLATFORMS = ['darwin', 'win32', 'linux']

/** Bots see and drive this computer's screen, once the person has turned that on. */
export function wireComputerControl({
  shell: { hub, life },
  env,
  path,
  isRemoteClient,
  localServer,
  senders,
  t,
  log,
}: Ground & Pick<Everywhere, 'localServer' | 'senders'>) {
  const { open, opened, opening } = onFirstUse(async () => {
    const { createComputerControl } = await import('../lending/computer-control/computer-control.ts')
    return createComputerControl({
      place: { platform: process.platform, env, packaged: life.facts.packaged, folder: life.folder },
      path,
      followers: [
        { name: "this computer's bots", run: localServer.facts.localComputer.changed },
        { name: 'log', run: screen.changed },
        { name: 'pages', run: senders.broadcastDesktopCapabilities },
      ],
      t,
      log: (line) => log(`[cua] ${line}`),
    })
  })
  const connection = () => opened()?.connection()
  const screen = createScreenControl({
    connection: () => connection() ?? { mode: 'unavailable', reason: 'not-started' },
    remote: isRemoteClient,
    request: async () => (await open()).request(),
    log,
  })

  answerRows(
    hub,
    (
      [
        ['cua:connection', 'connection'],
        ['cua:permissions', 'permissions'],
        ['cua:linux-status', 'status'],
        ['cua:linux-enable', 'enable'],
        ['cua:linux-disable', 'disable'],
        ['cua:linux-retry', 'retry'],
      ] as const
    ).map(([channel, name]) => ({ channel, guard: localOnly, answer: async () => (await open())[name]() })),
  )

  return {
    connection,
    /** For whoever lends it. */
    screen,
    async start() {
      if (isRemoteClient() || !PLATFORMS.includes(process.platform)) return
      await open()
        .then((control) => control.start())
        .catch((error) => log(`[cua] start failed: ${reasonOf(error)}`))
    },
    stop: { name: 'computer control', run: async () => (await opening())?.stop(), limitMs: STOP_MS },
  }
}
