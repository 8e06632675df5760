import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { accountInWorld } from '../../../test/support/signed-in.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { guard, setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { installPlanChannels } from './plan-channels.ts'

test('this computer’s page and My Cloud’s mind the plan; another own Cloud sees itself alone', async (t) => {
  const { account, signIn, hosted, clock, pages } = await accountInWorld(t as TestContext, ['My Cloud', 'Lab'])
  await signIn()
  hosted.accounts().setPlan(account.state().account?.id ?? '', { tier: 'pro', until: clock.now() + 86_400_000 })
  const [mine, lab] = (await account.refresh()).clouds ?? []
  const { shell, openPage, inside } = createMemoryShell()
  const here = 'http://127.0.0.1:8799'
  setLocalOrigin(here)
  t.after(() => setLocalOrigin(undefined))
  const page = {
    here: await openPage(here),
    mine: await openPage(mine?.origin ?? ''),
    lab: await openPage(lab?.origin ?? ''),
    other: await openPage('https://other.example'),
  }
  const seen: unknown[] = []
  installPlanChannels({
    hub: shell.hub,
    senders: {
      cloudPageSender: (_, handler) =>
        guard((from) => [page.here, page.mine].includes(from.page), 'not for this page', handler),
      ownCloudPage: (from) => (from.page === page.lab ? lab : undefined),
    },
    client: () => account,
    opened: async () => account,
    notices: { due: () => undefined, seen: (state) => void seen.push(state) },
    isHomePage: (from) => from.page === page.mine,
    t: englishText.t,
  })
  const from = (which: keyof typeof page) => inside(page[which]).call

  const { status, home, usage } = (await from('mine')('cloud-plan:state')) as Record<string, unknown>
  assert.deepEqual([status, home, usage], ['paid', true, account.state().usage])
  assert.deepEqual(await from('lab')('cloud-plan:state'), { status: 'paid', tier: 'pro' })
  pages.length = 0
  await from('lab')('cloud-plan:manage', 'https://evil.example')
  assert.deepEqual(pages, [`${hosted.origin}/cloud`])
  // From here on no browser opens.
  Object.freeze(pages)
  await assert.rejects(from('lab')('cloud-plan:manage'))

  const change = from('mine')
  for (const choice of [
    ['starter', 'app_room'],
    ['max', 'somewhere'],
    [{ tier: 'max' }, 'app_room'],
  ]) {
    await assert.rejects(change('cloud-plan:upgrade-preview', ...choice), /Choose a plan to move to/)
  }
  const answers = [
    ['upgrade-preview', ['max', 'app_room'], 'preview'],
    ['upgrade', ['max', 'app_room'], 'upgraded'],
    ['cancel', [{ answer: 'price' }, 'https://evil.example'], 'cancelled'],
    ['keep', [lab?.id], 'kept'],
  ] as const
  for (const [verb, values, outcome] of answers) {
    const answer = (await change(`cloud-plan:${verb}`, ...values)) as { outcome: string }
    assert.equal(answer.outcome, outcome)
    assert.ok(!JSON.stringify(answer).includes('@'), 'a Cloud’s page learns who the person is')
  }
  assert.partialDeepStrictEqual(await from('here')('cloud-plan:keep'), { state: { status: 'connected' } })
  await change('cloud-plan:notice-seen')
  assert.deepEqual(
    [await change('cloud-plan:room-not-now', 'r1'), await change('cloud-plan:restart-now'), seen.length],
    [true, 'current', 1],
  )
  for (const verb of ['upgrade', 'cancel', 'keep', 'notice-seen', 'room-not-now', 'restart-now']) {
    await assert.rejects(from('lab')(`cloud-plan:${verb}`), /not for this page/)
  }
  for (const verb of ['state', 'manage']) await assert.rejects(from('other')(`cloud-plan:${verb}`), /not for this page/)
})
