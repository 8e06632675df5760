import * as v from 'valibot'
import type { Clipboard } from '../../../platform/desk.ts'
import type { Hub, Sender } from '../../../platform/hub.ts'
import type { Page } from '../../../platform/pages.ts'
import { CLOUD_SWATCHES } from '../../ground/saved-places/swatches.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { answerRows } from '../../pages/senders/channel-rows.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import { cleanCloudListName } from '../clouds/cloud-list.ts'
import { addCloudView } from './add-cloud-view.ts'
import { CHECKOUT_SOURCES } from './checkout-sources.ts'
import type { CloudAccountClient } from './cloud-account.ts'

/** A word that nobody knows is left out, and keeps nobody from buying. */
const colorForm = v.fallback(v.nullable(v.picklist(CLOUD_SWATCHES)), null)
const sourceForm = v.fallback(v.nullable(v.picklist(CHECKOUT_SOURCES)), null)

/** Lets a page buy another Cloud and add an organization. It learns what came of it, and no id or address. */
export function installAddCloudChannels({
  hub,
  guard,
  account,
  openCloud,
  clipboard,
  t,
}: {
  hub: Pick<Hub, 'answer'>
  guard: Guard
  account: () => CloudAccountClient | undefined
  /** Shows a Cloud's own screen. */
  openCloud: (cloudId: string) => unknown
  clipboard: Pick<Clipboard, 'writeText'>
  t: NativeText
}) {
  /** The page on which the sheet is open. */
  let sheet: { readonly page: Page; close(): void } | undefined

  function signedIn(): CloudAccountClient {
    const client = account()
    if (!client) throw new Error(t('native.cloud.addSignIn'))
    return client
  }
  const offerOf = (client: CloudAccountClient | undefined) => client?.offer().catch(() => undefined)

  async function start(_: Sender, plan: unknown, name: unknown, color: unknown, source: unknown) {
    const client = signedIn()
    const sold = (await offerOf(client))?.plans.find(({ tier }) => tier === plan)
    const clean = cleanCloudListName(name)
    if (!sold || !clean) throw new Error(t('native.cloud.addPlanAndName'))
    const chosen = { color: v.parse(colorForm, color), source: v.parse(sourceForm, source) }
    return outcomeOf(await client.addCloud({ tier: sold.tier, name: clean, ...chosen }))
  }

  async function addOrganization(_: Sender, name: unknown, color: unknown) {
    const client = signedIn()
    const clean = cleanCloudListName(name)
    if (!clean) throw new Error(t('native.cloud.addOrganizationName'))
    return outcomeOf(await client.addOrganization({ name: clean, color: v.parse(colorForm, color) }))
  }

  async function copyLink() {
    const link = account()?.addLink()
    if (link) await clipboard.writeText(link)
    return link !== undefined
  }

  async function open() {
    const client = account()
    const id = client?.state().adding?.cloudId
    if (!id) throw new Error(t('native.cloud.noNewCloud'))
    await openCloud(id)
    client.addDone()
  }

  /** A page that had the sheet open earlier can't take it from the one that has it now. */
  function tellSheet({ page }: Sender, on: unknown) {
    if (on !== true && sheet?.page !== page) return
    sheet?.close()
    if (on !== true) return
    const offs = (['navigated', 'gone', 'destroyed'] as const).map((event) => page.on(event, () => sheet?.close()))
    sheet = {
      page,
      close() {
        for (const off of offs) off()
        sheet = undefined
      },
    }
  }

  answerRows(hub, [
    {
      channel: 'cloud-add:state',
      guard,
      answer: async () => addCloudView(account()?.state(), await offerOf(account())),
    },
    { channel: 'cloud-add:start', guard, answer: start },
    { channel: 'cloud-add:organization', guard, answer: addOrganization },
    { channel: 'cloud-add:reopen', guard, answer: () => account()?.reopenAdd() ?? false },
    { channel: 'cloud-add:copy-link', guard, answer: copyLink },
    { channel: 'cloud-add:open', guard, answer: open },
    { channel: 'cloud-add:interest', guard, answer: () => account()?.interest('another_cloud') },
    { channel: 'cloud-add:sheet', guard, answer: tellSheet },
  ])

  return { sheetOpen: () => sheet !== undefined }
}

const outcomeOf = (result: { readonly outcome: string; readonly blocked?: string }) => {
  const { outcome, blocked } = result
  return blocked ? { outcome, blocked } : { outcome }
}
