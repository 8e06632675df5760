import type { Sender } from '../../../platform/hub.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { Row } from '../../pages/senders/channel-rows.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import type { createLentBrowsing } from '../device-link/lent-browsing.ts'
import type { ServerLending } from './server-lending.ts'
import type { Wish } from './wish.ts'

const REFUSAL = 'These controls are only available in the main desktop window'
/** Each of these tells by itself who asks. */
const anybody: Guard = (_channel, handler) => handler

/** What pages may ask about lending to servers. All of lending loads with the first question that needs it. */
export function lendingChannels({
  open,
  browsing,
  settingsOnly,
  isOwnPage,
  placeAsking,
  wish,
}: {
  open(): Promise<ServerLending>
  /** What browsers of My Cloud may use. */
  browsing(): Promise<ReturnType<typeof createLentBrowsing>>
  readonly settingsOnly: Guard
  /** Whether this app's own page asks, in its main window. */
  isOwnPage(from: Sender): boolean
  /** The server on screen, when its page asks. */
  placeAsking(from: Sender): RemoteEntry | undefined
  readonly wish: Wish
}): readonly Row[] {
  const inSettings = (channel: string, run: (lending: ServerLending, ...values: unknown[]) => unknown): Row => ({
    channel,
    guard: settingsOnly,
    answer: async (_from, ...values) => run(await open(), ...values),
  })

  /** A server's page speaks for that server, whatever id it names. */
  const bySwitch = (
    channel: string,
    run: (lending: ServerLending, place: RemoteEntry, on: boolean, about: { isItsPage: boolean }) => unknown,
  ): Row => ({
    channel,
    guard: anybody,
    async answer(from, id, on) {
      const isOurs = isOwnPage(from)
      const its = isOurs ? undefined : placeAsking(from)
      if (!isOurs && !its) throw new Error(REFUSAL)
      const lending = await open()
      return run(lending, its ?? lending.saved(id), on === true, { isItsPage: its !== undefined })
    },
  })

  return [
    inSettings('sharing:state', ({ state }, id) => state(id)),
    inSettings('sharing:folder', ({ chooseFolder }) => chooseFolder()),
    inSettings('sharing:revoke', ({ revoke }, id) => revoke(id)),
    inSettings('sharing:activity', ({ activity }, id) => activity(id)),
    inSettings('sharing:save', ({ save }, id, input) => save(id, input)),
    inSettings('sharing:servers', ({ servers }) => servers()),
    inSettings('sharing:allow', ({ allow }, id) => allow(id)),
    inSettings('sharing:pause', ({ pause }) => pause()),
    inSettings('sharing:resume', ({ resume }) => resume()),
    {
      channel: 'sharing:lend-commands',
      guard: settingsOnly,
      answer: async (_from, on) => (await browsing()).lendCommands(on === true),
    },
    { channel: 'sharing:browsing', guard: settingsOnly, answer: async () => (await browsing()).view() },
    {
      channel: 'sharing:lend-chrome',
      guard: settingsOnly,
      answer: async (_from, on) => (await browsing()).lendChrome(on === true),
    },
    bySwitch('lend:state', ({ view }, place) => view(place)),
    bySwitch('lend:set', ({ set }, place, on, about) => set(place, on, about)),
    bySwitch('lend:choose', ({ choose }, place) => choose(place)),
    bySwitch('lend:allow-screen', ({ allowScreen }, place) => allowScreen(place)),
    {
      channel: 'lend:wish',
      guard: anybody,
      answer(from, address, on) {
        if (!isOwnPage(from)) throw new Error(REFUSAL)
        return wish.make(String(address ?? ''), on === true)
      },
    },
  ]
}
