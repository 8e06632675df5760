import * as v from 'valibot'
import type { Clipboard } from '../../../platform/desk.ts'
import type { Hub } from '../../../platform/hub.ts'
import { CLOUD_SWATCHES } from '../../ground/saved-places/swatches.ts'
import { answerRows } from '../../pages/files/channel-rows.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import { CHECKOUT_SOURCES } from './checkout-sources.ts'
import type { CloudAccountClient } from './cloud-account.ts'

/** A word that nobody knows is left out, and keeps nobody from buying. */
const colorForm = v.fallback(v.nullable(v.picklist(CLOUD_SWATCHES)), null)
const sourceForm = v.fallback(v.nullable(v.picklist(CHECKOUT_SOURCES)), null)
const text = (value: unknown) => (typeof value === 'string' ? value : '')

/** Lets a page buy another Cloud and add an organization. It learns what came of it, and no id or address. */
export function installAddCloudChannels({
  hub,
  guard,
  account,
  clipboard,
}: {
  hub: Hub
  guard: Guard
  account: () => Promise<CloudAccountClient>
  clipboard: Pick<Clipboard, 'writeText'>
}) {
  answerRows(hub, [
    {
      channel: 'cloud-add:start',
      guard,
      async answer(_, plan, name, color, source) {
        const { offer, addCloud } = await account()
        const sold = (await offer())?.plans.find(({ tier }) => tier === plan)
        // Without a plan that is sold now, the rest is as wrong as with no plan at all.
        const wanted = { tier: sold?.tier ?? '', name: text(name) }
        const added = await addCloud({
          ...wanted,
          color: v.parse(colorForm, color),
          source: v.parse(sourceForm, source),
        })
        return outcomeOf(added)
      },
    },
    {
      channel: 'cloud-add:organization',
      guard,
      async answer(_, name, color) {
        const { addOrganization } = await account()
        return outcomeOf(await addOrganization({ name: text(name), color: v.parse(colorForm, color) }))
      },
    },
    { channel: 'cloud-add:reopen', guard, answer: async () => (await account()).reopenAdd() },
    {
      channel: 'cloud-add:copy-link',
      guard,
      async answer() {
        const link = (await account()).addLink()
        if (link) await clipboard.writeText(link)
        return link !== undefined
      },
    },
  ])
}

const outcomeOf = (result: { readonly outcome: string; readonly blocked?: string }) => {
  const { outcome, blocked } = result
  return blocked ? { outcome, blocked } : { outcome }
}
