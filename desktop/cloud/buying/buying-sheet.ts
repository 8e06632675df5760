import type { Desk } from '../../../platform/desk.ts'
import type { Sender } from '../../../platform/hub.ts'
import type { Page } from '../../../platform/pages.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { CHECKOUT_SOURCES } from '../cloud-account/checkout-sources.ts'
import type { AccountChannel, CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { CloudLook } from './cloud-look.ts'

interface Needs {
  /** Whether this app sells Clouds; may take a while to know. */
  readonly offered: () => Promise<boolean>
  readonly look: { current(): CloudLook; save(name: unknown, color: unknown): CloudLook }
  readonly desk: { readonly clipboard: Pick<Desk['clipboard'], 'writeText'> }
  readonly t: NativeText
}

/** The sheet on which a person signs in by a mailed code, buys a plan, and names their Cloud. */
export function createBuyingSheet({ offered, look, desk, t }: Needs) {
  const watched = new WeakSet<Page>()
  let isOpen = false

  /** A page that leaves never says that it closed the sheet. */
  function setOpen({ page }: Sender, open: unknown) {
    isOpen = open === true
    if (!isOpen || watched.has(page)) return
    watched.add(page)
    for (const gone of ['navigated', 'destroyed'] as const) {
      page.on(gone, () => {
        isOpen = false
      })
    }
  }

  async function mustBeOffered() {
    if (!(await offered())) throw new Error(t('native.cloud.notOffered'))
  }
  async function mustBeSold(account: CloudAccountClient, plan: unknown, source: unknown) {
    const known = CHECKOUT_SOURCES.some((name) => name === source)
    const sold = known && (await account.offer())?.plans.some(({ tier }) => tier === plan)
    if (!sold) throw new Error(t('native.cloud.choosePlan'))
  }

  const channels: Readonly<Record<string, AccountChannel>> = {
    'cloud-account:offer': async (account) => (await account.offer()) ?? null,
    async 'cloud-account:checkout'(account, _, plan, source) {
      await mustBeOffered()
      await mustBeSold(account, plan, source)
      return account.checkout(plan, source)
    },
    async 'cloud-account:reopenCheckout'(account, _, plan, source) {
      await mustBeOffered()
      if (account.checkoutLink()) return account.reopenCheckout()
      await mustBeSold(account, plan, source)
      return account.reopenCheckout(plan, source)
    },
    /** The page learns only whether it worked. */
    async 'cloud-account:copyCheckoutLink'(account) {
      const link = account.checkoutLink()
      if (link) await desk.clipboard.writeText(link)
      return link !== undefined
    },
    'cloud-account:interest': (account) => account.interest('another_cloud'),
    'cloud-account:cancelPlan': (account, _, survey) => account.cancelPlan(survey),
    'cloud-account:keepPlan': (account) => account.keepPlan(),
    'cloud-account:signInStart': (account, _, email) => account.emailStart(email),
    'cloud-account:signInVerify': (account, _, code) => account.emailVerify(code),
    'cloud-account:signInCancel': (account) => account.emailCancel(),
    'cloud-account:look': () => look.current(),
    'cloud-account:setLook': (_, __, name, color) => look.save(name, color),
    'cloud-account:readySeen': (account) => account.checkoutDone(),
    'cloud-account:sheet': (_, from, open) => setOpen(from, open),
  }
  return { channels, isOpen: () => isOpen }
}
