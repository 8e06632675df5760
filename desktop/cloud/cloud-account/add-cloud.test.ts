import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { accountInWorld } from '../../../test/support/signed-in.ts'
import { englishText } from '../../ground/words/native-text.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { installAddCloudChannels } from './add-cloud-channels.ts'
import { addCloudView } from './add-cloud-view.ts'
import { createAddedCloudNotice } from './added-cloud-notice.ts'
import type { CloudAccountClient } from './cloud-account.ts'

const { t } = englishText

/** A page that buys Clouds, and what the app did for it. */
async function sheet(account: CloudAccountClient | undefined) {
  const { shell, openPage, inside } = createMemoryShell()
  const did: string[] = []
  const { sheetOpen } = installAddCloudChannels({
    hub: shell.hub,
    guard: (_, run) => run,
    account: () => account,
    openCloud: async (id) => did.push(`open ${id}`),
    clipboard: { writeText: async (text) => void did.push(text) },
    t,
  })
  const page = async () => {
    const made = await openPage('http://127.0.0.1:8799/rail')
    return { made, ask: (verb: string, ...values: unknown[]) => inside(made).call(`cloud-add:${verb}`, ...values) }
  }
  return { did, sheetOpen, page, ask: (await page()).ask }
}

test('a page that buys a Cloud learns what came of it, and neither its id nor where it is paid for', async (t) => {
  const { account, hosted, pages, signIn } = await accountInWorld(t)
  await signIn()
  pages.length = 0
  const { ask, did } = await sheet(account)
  await assert.rejects(ask('start', 'not-sold', 'Client B'), /Choose a plan/)
  await assert.rejects(ask('start', 'pro', ['Client B']), /Choose a plan/)
  await assert.rejects(ask('organization', ' '), /Give the organization a name/)
  await assert.rejects(ask('open'), /no new Cloud/)
  const bought = await ask('start', 'pro', '  Client   B ', 'url(x)', 'https://evil.example')
  assert.deepEqual(bought, { outcome: 'opened' })
  assert.deepEqual([await ask('copy-link'), did.splice(0)], [true, pages])

  const id = account.state().adding?.cloudId ?? ''
  await hosted.clouds().setUp(id)
  await account.refresh()
  const view = (await ask('state')) as { adding: object; count: number }
  const { startedAt: _, ...adding } = view.adding as { startedAt: number }
  assert.deepEqual(adding, { name: 'Client B', color: null, tier: 'pro', link: true, status: 'ready' })
  assert.equal(view.count, 2)
  assert.doesNotMatch(JSON.stringify(view), new RegExp(`${id}|ana@|payments`))
  await ask('open')
  assert.deepEqual([did, account.state().adding?.done], [[`open ${id}`], true])
  await ask('start', 'pro', 'Client C')
  assert.deepEqual(await ask('start', 'pro', 'More'), { outcome: 'blocked', blocked: 'checkout_open' })
})

test('without an account nothing is sold', async () => {
  const { ask } = await sheet(undefined)
  assert.deepEqual(
    [await ask('state'), await ask('reopen'), await ask('copy-link'), await ask('interest')],
    [{ signedIn: false }, false, false, undefined],
  )
  await assert.rejects(ask('start', 'pro', 'B'), /Sign in/)
})

test('only the page that has the sheet open can close it', async () => {
  const { page, sheetOpen } = await sheet(undefined)
  const [first, second] = [await page(), await page()]
  await first.ask('sheet', true)
  await second.ask('sheet', true)
  await first.ask('sheet', false)
  await first.made.load('http://127.0.0.1:8799/')
  assert.equal(sheetOpen(), true)
  await second.made.load('http://127.0.0.1:8799/')
  assert.equal(sheetOpen(), false)
  await second.ask('sheet', 'yes')
  assert.equal(sheetOpen(), false)
})

const cloud = { id: 'c-b', name: 'Client B', role: 'owner', teamId: null, managed: true, origin: 'https://b.example' }
const buying = (listed: object, more: object = {}) =>
  ({
    status: 'connected',
    clouds: [{ ...cloud, ...listed }],
    adding: { cloudId: 'c-b', name: 'Client B', ...more },
  }) as unknown as CloudAccountState

test('a purchase stands as its Cloud does', () => {
  const cases: [object, unknown[]][] = [
    [{ status: 'checkout', origin: null }, ['checkout', 0]],
    [{ status: 'setting_up', setup: { progress: 0.5 } }, ['setting_up', 0.5]],
    [{ status: 'ready', origin: null }, ['setting_up', undefined]],
    [{ status: 'offline' }, ['ready', undefined]],
    [{ status: 'payment_problem' }, ['problem', undefined]],
    [{ id: 'another', status: 'ready' }, ['checkout', undefined]],
  ]
  for (const [listed, expected] of cases) {
    const { adding } = addCloudView(buying(listed), undefined) as { adding: { status: string; progress?: number } }
    assert.deepEqual([adding.status, adding.progress], expected, JSON.stringify(listed))
  }
  const older = { status: 'connected', machine: { status: 'ready' } } as unknown as CloudAccountState
  assert.deepEqual(addCloudView(older, undefined), {
    ...{ signedIn: true, hasCloud: true, supported: false, canAdd: false, offer: null, count: 1 },
  })
})

test('a bought Cloud is announced once: by a note, or by the sheet in front of the person', async () => {
  const { shell, seen, person } = createMemoryShell()
  const did: string[] = []
  const facts = { inFront: false }
  const make = () =>
    createAddedCloudNotice({
      desk: shell.desk,
      sheetInFront: () => facts.inFront,
      open: (id) => did.push(`open ${id}`),
      shown: () => did.push('shown'),
      t,
    })
  const tell = make()
  await tell(buying({ status: 'setting_up' }))
  await tell(buying({ status: 'ready' }))
  await tell(buying({ status: 'ready' }))
  assert.deepEqual(
    seen.notes.map(({ title }) => title),
    ['“Client B” is ready'],
  )
  await person.clickNote()
  assert.deepEqual(did, ['shown', 'open c-b'])

  const again = make()
  facts.inFront = true
  await again(buying({ status: 'ready' }))
  facts.inFront = false
  await again(buying({ status: 'ready' }))
  await make()(buying({ status: 'ready' }, { done: true }))
  assert.deepEqual(seen.notes, [])
})
