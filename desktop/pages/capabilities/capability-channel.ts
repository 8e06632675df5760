import type { Hub, Sender } from '../../../platform/hub.ts'
import type { Page } from '../../../platform/pages.ts'
import { isLocalSender } from '../senders/local-origin.ts'
import { type CapabilitiesOptions, desktopCapabilities } from './capabilities.ts'

/** Tells each page what the desktop can do for it: when it asks, and whenever that changes. */
export function installCapabilities({
  hub,
  pages,
  ownCloudAsking,
  facts,
}: {
  readonly hub: Pick<Hub, 'answer'>
  readonly pages: () => readonly (Page | undefined)[]
  readonly ownCloudAsking: (from: Sender) => boolean
  readonly facts: () => CapabilitiesOptions
}) {
  const offeredTo = (from: Sender) =>
    desktopCapabilities({ ...facts(), remote: !isLocalSender(from), ownCloud: ownCloudAsking(from) })
  hub.answer('desktop:capabilities', offeredTo)

  return {
    broadcastDesktopCapabilities() {
      for (const page of pages())
        if (page?.alive()) page.send('desktop:capabilities-changed', offeredTo({ page, frame: page.main }))
    },
  }
}
