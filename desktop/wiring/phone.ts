import { existsSync } from 'node:fs'
import type { Child } from '../../platform/children.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { reasonOf } from '../ground/steps.ts'
import { answerArea } from '../pages/senders/channel-rows.ts'
import { localOnly } from '../pages/senders/local-origin.ts'
import { accountChannels } from '../phone/account/account-channels.ts'
import { linkChannels } from '../phone/link-channels.ts'
import type { PhoneNeeds } from './open-phone.ts'

const STOP_MS = 2_500

/** The person's phones reach this computer. All of it loads once somebody has turned that on, or looks at it. */
export function wirePhone(needs: Omit<PhoneNeeds, 'settingsPath'>) {
  const { shell, isRemoteClient, path, log } = needs
  const settingsPath = path('companion-settings.json')
  const { open, opened, opening } = onFirstUse(async () => {
    const { openPhone } = await import('./open-phone.ts')
    return openPhone({ ...needs, settingsPath })
  })
  answerArea(shell.hub, { guard: localOnly, open, answers: linkChannels })
  answerArea(shell.hub, { guard: localOnly, open: async () => (await open()).account, answers: accountChannels })

  return {
    name: 'tailnet share',
    /** Of this computer's server, which says where the person's other computers can open it. */
    receive: (child: Child, message: unknown) => opened()?.share.receive(child, message) === true,
    /** Behind the first window, which has the computer to itself. */
    async start() {
      if (!existsSync(settingsPath) || isRemoteClient()) return
      await open()
        .then(({ link, share, account }) => Promise.all([share.apply(), link.startAtLaunch(), account.restore()]))
        .catch((error) => log(`phone link: ${reasonOf(error)}`))
    },
    /** For a move that takes this computer's bots away, and back. */
    forMoves: {
      paired: async () => existsSync(settingsPath) && (await open()).link.isNeeded(),
      start: async () => (await open()).link.wake(),
    },
    serverReady: () => opened()?.serverReady(),
    keysCameLate: () =>
      void opened()
        ?.keysCameLate()
        .catch((error) => log(`phone link: ${reasonOf(error)}`)),
    policyChanged: () => opened()?.policyChanged(),
    stop: { name: 'phone link', run: async () => (await opening())?.close(), limitMs: STOP_MS },
    /** The server that Tailscale answers for is gone. */
    lastStage: () => void opened()?.share.stop(),
  }
}
