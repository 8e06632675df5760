import type { Hub } from '../../../platform/hub.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { answerRows } from '../../pages/senders/channel-rows.ts'
import { type RailAskers, taking, text } from './rail-askers.ts'
import type { AddChoices } from './rail-channels.ts'

/** What ＋ does itself. Another account, an organization and a workspace have channels of their own. */
interface AddActions {
  /** Goes on to buying a Cloud. */
  cloud(): unknown
  /** Opens the settings in which an address is typed. */
  address(): unknown
  /** Connects the server that a link or an address with its code names; without a link, the one on the clipboard. */
  link(link?: string, code?: string): unknown
}

/** Lets this app's own pages connect a server. */
export function installConnectChannels({
  hub,
  askers: { ownPages: guard },
  choices,
  add,
  probe,
  tailscalePeers,
  t,
}: {
  hub: Pick<Hub, 'answer'>
  askers: RailAskers
  choices: () => Pick<AddChoices, keyof AddActions>
  add: AddActions
  /** Only looks what answers there. */
  probe: (address: string, code: string) => unknown
  /** The other machines of this computer's private network, any of which may have a server. */
  tailscalePeers: () => unknown
  t: NativeText
}) {
  const atMost = (most: number) => (value: unknown) => text(value).trim().slice(0, most)
  const [address, code] = [atMost(4_096), atMost(256)]

  function offered(choice: string): keyof AddActions {
    const known = (['cloud', 'link', 'address'] as const).find((one) => one === choice)
    if (!known || !choices()[known]) throw new Error(t('native.places.cannotAdd'))
    return known
  }

  answerRows(hub, [
    {
      channel: 'workspaces:add',
      guard,
      answer(_, choice, link, typed) {
        const chosen = offered(text(choice))
        const server = address(link)
        if (chosen !== 'link' || !server) return add[chosen]()
        return add.link(server, typeof typed === 'string' ? code(typed) : undefined)
      },
    },
    {
      channel: 'workspaces:probe',
      guard,
      answer: taking([address, code], (server, secret) => {
        offered('link')
        return probe(server, secret)
      }),
    },
    {
      channel: 'workspaces:tailscale-peers',
      guard,
      answer: () => (choices().link ? tailscalePeers() : { tailnet: null, peers: [] }),
    },
  ])
}
