import type { Hub, Sender } from '../../../platform/hub.ts'
import { guard } from '../../pages/senders/local-origin.ts'
import type { Updater } from './updater.ts'

/** What pages may ask of the updater. A server's own page learns one word, and the person is asked before anything ends. */
export function installUpdaterChannels({
  hub,
  pageAllowed,
  serverPage,
  updater,
}: {
  hub: Hub
  pageAllowed: (from: Sender) => boolean
  /** The address of the saved server whose page asks, if the window shows it. */
  serverPage: (from: Sender) => string | undefined
  updater: () => Promise<Updater>
}) {
  const channels: Readonly<Record<string, (updater: Updater, given: unknown) => unknown>> = {
    'update:get-state': ({ view }) => view(),
    'update:check': ({ check }) => check(),
    'update:install': ({ install }) => install(),
    'update:seen': ({ seen }) => seen(),
    'update:set-automatic': ({ setAutomatic }, on) => setAutomatic(on === true),
  }
  for (const [channel, answer] of Object.entries(channels)) {
    const refusal = `${channel} is only available in this app's window`
    hub.answer(
      channel,
      guard(pageAllowed, refusal, async (_, given) => answer(await updater(), given)),
    )
  }
  hub.answer('update:for-server-page', async (from) => {
    const server = serverPage(from)
    if (!server) throw new Error('update:for-server-page is only available to the page this app’s window shows')
    return (await updater()).forServerPage(server)
  })
}
