import type { Hub, Sender } from '../../../platform/hub.ts'
import { answerRows } from '../../pages/senders/channel-rows.ts'
import { type Guard, guard } from '../../pages/senders/local-origin.ts'
import type { WindowRail } from '../../places/rail/window-rail.ts'

/** Refuses all other pages, with words that say where the channel is to be had. */
export const onlyOn =
  (passes: (from: Sender) => boolean, where: string): Guard =>
  (channel, handler) =>
    guard(passes, `${channel} is only available on ${where}`, handler)

/** The sheet "Places" on the rail's page: the person's places and accounts. A place's page can only ask for it. */
export function installAccountsSheet({
  hub,
  ownPage,
  isPlacePage,
  rail,
}: {
  hub: Pick<Hub, 'answer'>
  /** Pages of this app's own. */
  ownPage: Guard
  /** Pages of places that are the person's own or their team's. */
  isPlacePage: (from: Sender) => boolean
  rail: Pick<WindowRail, 'holdOpen' | 'send'>
}) {
  /** The rail's page is still to show it. */
  let pending = false

  answerRows(hub, [
    { channel: 'accounts:offered', guard: (_, answer) => answer, answer: isPlacePage },
    {
      channel: 'accounts:open',
      guard: onlyOn(isPlacePage, "a page of the person's own"),
      answer() {
        pending = true
        rail.holdOpen(true)
        rail.send('accounts:open-sheet')
      },
    },
    {
      channel: 'accounts:sheet-pending',
      guard: ownPage,
      answer() {
        const was = pending
        pending = false
        return was
      },
    },
    {
      channel: 'accounts:sheet-closed',
      guard: ownPage,
      answer() {
        pending = false
        rail.holdOpen(false)
      },
    },
  ])

  return {
    /** The rail's page shows a new document, which opens the sheet again if that still holds the page. */
    newDocument(isHeld: boolean) {
      pending = isHeld
    },
  }
}
