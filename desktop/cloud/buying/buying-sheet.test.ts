import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { accountInWorld } from '../../../test/support/signed-in.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { createBuyingSheet } from './buying-sheet.ts'

/** The sheet on a page, for somebody who is signed in and has no Cloud yet. */
async function sheetOn(t: TestContext) {
  const { account, signIn, pages, hosted } = await accountInWorld(t, [])
  await signIn()
  pages.length = 0
  const { shell, openPage, inside, seen } = createMemoryShell()
  const facts = { offered: true }
  const sheet = createBuyingSheet({
    offered: async () => facts.offered,
    look: { current: () => assert.fail(), save: () => assert.fail() },
    desk: shell.desk,
    t: englishText.t,
  })
  for (const [channel, answer] of Object.entries(sheet.channels)) {
    shell.hub.answer(channel, (from, ...values) => answer(account, from, ...values))
  }
  const page = await openPage('http://127.0.0.1:8799/')
  return { ...sheet, ...inside(page), account, page, pages, seen, facts, hosted }
}

test('a page opens the checkout of what is sold, and never learns where it is', async (t) => {
  const { call, account, pages, seen, facts } = await sheetOn(t)
  const wrong = [['gold', 'app_card'], ['pro', 'site'], [{ tier: 'pro' }, 'app_card'], ['pro']]
  for (const channel of ['cloud-account:checkout', 'cloud-account:reopenCheckout']) {
    for (const choice of wrong) await assert.rejects(call(channel, ...choice), /Choose a plan to continue/)
    facts.offered = false
    await assert.rejects(call(channel, 'pro', 'app_card'), /isn't offered in this app/)
    facts.offered = true
  }
  assert.deepEqual([await call('cloud-account:copyCheckoutLink'), pages], [false, []])

  const opened = await call('cloud-account:checkout', 'pro', 'app_card', { url: 'https://evil.example' })
  assert.doesNotMatch(JSON.stringify(opened), /payments/)
  assert.equal(await call('cloud-account:copyCheckoutLink', 'https://evil.example'), true)
  assert.equal(seen.clipboard, pages[0])
  // The page that is kept needs no plan.
  await call('cloud-account:reopenCheckout', 'gold', 'elsewhere')
  assert.equal(pages[1], pages[0])
  await call('cloud-account:readySeen')
  assert.equal(account.state().checkout?.done, true)
})

test('the sheet counts as open until its page closes it, or leaves', async (t) => {
  const { call, isOpen, page } = await sheetOn(t)
  await call('cloud-account:sheet', 'yes')
  assert.equal(isOpen(), false)
  await call('cloud-account:sheet', true)
  assert.equal(isOpen(), true)
  await page.load('http://127.0.0.1:8799/other')
  assert.equal(isOpen(), false)
  await call('cloud-account:sheet', true)
  await call('cloud-account:sheet', false)
  assert.equal(isOpen(), false)
})
