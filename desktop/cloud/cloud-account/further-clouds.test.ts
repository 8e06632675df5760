import assert from 'node:assert/strict'
import { beforeEach, type TestContext, test } from 'node:test'
import { accountInWorld } from '../../../test/support/signed-in.ts'
import { createKeptPurchase } from './kept-purchase.ts'

const MINUTE_MS = 60_000
const DAY_MS = 1_440 * MINUTE_MS
const wanted = { tier: 'pro', name: '  Client   B ', color: 'rose' } as const

let made: Awaited<ReturnType<typeof accountInWorld>>
beforeEach(async (t) => {
  made = await accountInWorld(t as TestContext)
  await made.signIn()
  made.pages.length = 0
})
const refuses = (status: number, body: object) =>
  made.hosted.wish({
    wishes: [
      { at: 'POST ', answer: { status, body } },
      { at: 'PATCH ', answer: { status, body } },
    ],
  })

test('another Cloud is paid for in the browser, and followed until it is there', async () => {
  const { account, hosted, clock, pages } = made
  const bought = await account.addCloud(wanted)
  const { adding } = account.state()
  const cloudId = adding?.cloudId ?? ''
  const shown = { cloudId, name: 'Client B', color: 'rose', tier: 'pro', startedAt: clock.now(), link: true }
  assert.deepEqual([bought.outcome, adding, clock.waits()], ['opened', shown, [3_000]])
  const [page = ''] = pages
  assert.equal(account.addLink(), page)
  assert.doesNotMatch(JSON.stringify(account.state()), /payments/)
  assert.equal(account.state().addCloud?.canAdd, true)

  await clock.pass(3_000)
  assert.deepEqual(clock.waits(), [3_000])
  assert.equal(await account.reopenAdd(), true)
  assert.deepEqual(pages, [page, page])
  await hosted.clouds().setUp(cloudId)
  const entry = (await account.refresh()).clouds?.find(({ id }) => id === cloudId)
  assert.deepEqual([entry?.status, entry?.name, entry?.color], ['ready', 'Client B', 'rose'])
  assert.equal(account.isOwnCloud(entry?.origin), true)
  account.addDone()
  assert.equal(account.state().adding?.done, true)

  await account.signOut()
  assert.equal(account.state().adding, undefined)
})

test('a purchase is watched for half an hour and shown for a day, then stays for whoever opens its page again', () => {
  let time = 10 * DAY_MS
  const purchase = createKeptPurchase<object>({ now: () => time, turn: () => 1 })
  purchase.keep({}, 'https://page.example')
  const after = (ms: number) => {
    time = 10 * DAY_MS + ms
    return [purchase.watched(), purchase.shown(), purchase.link(), purchase.current()].map(Boolean)
  }
  assert.deepEqual(after(30 * MINUTE_MS - 1), [true, true, true, true])
  assert.deepEqual(after(30 * MINUTE_MS), [false, true, true, true])
  assert.deepEqual(after(DAY_MS), [false, false, false, true])
  assert.deepEqual(after(-1), [false, false, false, true], 'the clock was set back')
})

test('a checkout that is still open somewhere is taken up, and opens only when the person asks', async () => {
  const { account, hosted, pages, clock } = made
  const id = hosted.clouds().add({ kind: 'cloud', status: 'checkout', tier: 'max', name: 'Studio', color: 'violet' }).id
  const { adding } = await account.refresh()
  const studio = { cloudId: id, name: 'Studio', color: 'violet', tier: 'max', startedAt: clock.now() }
  assert.deepEqual([adding, clock.waits(), await account.reopenAdd()], [studio, [5 * MINUTE_MS], false])
  assert.deepEqual(await account.addCloud(wanted), { outcome: 'blocked', blocked: 'checkout_open' })
  assert.deepEqual([account.state().adding, pages], [{ ...studio, link: true }, []])
  assert.deepEqual([await account.reopenAdd(), pages.length], [true, 1])
})

test('whoever signs out while the browser opens leaves no purchase behind', async () => {
  const { account, pages } = made
  pages.push = () => {
    void account.signOut()
    return 1
  }
  assert.deepEqual([(await account.addCloud(wanted)).outcome, account.state().adding], ['failed', undefined])
})

test('what the service refuses becomes one word, and a page in between never speaks for it', async () => {
  const { account, hosted, clock, pages } = made
  hosted.accounts().setPlan(account.state().account?.id ?? '', { tier: 'team', until: clock.now() + DAY_MS })
  hosted.clouds().add({ kind: 'team', status: 'setting_up', name: 'Acme', color: null })
  const old = hosted.clouds().add({ kind: 'cloud', status: 'ended', name: 'Old', color: null })
  await account.refresh()
  const says = {
    add: () => account.addCloud(wanted),
    organize: () => account.addOrganization({ name: 'Client B' }),
    colour: () => account.setCloudColor(old.id, 'rose'),
    hide: () => account.hideCloud(old.id),
  }
  const cases: [keyof typeof says, number, object, string][] = [
    ['add', 503, { addBlocked: 'signups_closed' }, 'blocked signups_closed'],
    ['add', 409, { addBlocked: 'newer_word' }, 'blocked cap'],
    ['add', 429, {}, 'blocked rate'],
    ['add', 404, {}, 'unsupported'],
    ['add', 500, {}, 'failed'],
    ['add', 200, { cloudId: 'c1', checkoutUrl: 'https://evil.example/pay' }, 'failed'],
    ['organize', 409, { addBlocked: 'limit' }, 'blocked limit'],
    ['organize', 409, { error: 'name_taken' }, 'taken'],
    ['organize', 409, { addBlocked: 'newer_word' }, 'failed'],
    ['organize', 429, {}, 'blocked rate'],
    ['colour', 403, {}, 'refused'],
    ['colour', 405, {}, 'unsupported'],
    ['hide', 409, { error: 'not_removable' }, 'refused'],
    ['hide', 404, { error: 'not_found' }, 'gone'],
    ['hide', 404, { error: 'Not found.' }, 'unsupported'],
  ]
  for (const [what, status, body, expected] of cases) {
    refuses(status, body)
    const { outcome, blocked } = { blocked: undefined, ...(await says[what]()) }
    assert.equal([outcome, blocked].filter(Boolean).join(' '), expected, `${what} ${status} ${JSON.stringify(body)}`)
  }
  hosted.wish({ wishes: [{ at: 'POST ', answer: { proxy: 409 } }] })
  assert.equal((await account.addCloud(wanted)).outcome, 'failed')
  assert.deepEqual(pages, [])
  refuses(401, { error: 'invalid_token' })
  assert.equal((await account.hideCloud(old.id)).outcome, 'failed')
})

test('colours, organizations and removals are there once the session says so', async () => {
  const { account, hosted, clock, asked } = made
  const [mine] = account.state().clouds ?? []
  const { id = '' } = mine ?? {}
  assert.deepEqual(await account.addOrganization({ name: 'Client B' }), { outcome: 'unsupported' })
  hosted.accounts().setPlan(account.state().account?.id ?? '', { tier: 'team', until: clock.now() + DAY_MS })
  const acme = hosted.clouds().add({ kind: 'team', status: 'setting_up', name: 'Acme', color: null }).id
  await account.refresh()
  const listed = (which: string) => account.state().clouds?.find((cloud) => cloud.id === which)

  const before = asked().length
  assert.deepEqual(await account.setCloudColor(id, 'rose'), { outcome: 'saved' })
  assert.deepEqual([listed(id)?.color, asked().slice(before)], ['rose', [`PATCH clouds/${id}`, 'GET session']])
  const added = await account.addOrganization({ name: 'Client B', color: 'amber' })
  assert.equal('cloudId' in added && listed(added.cloudId ?? '')?.color, 'amber')
  assert.deepEqual(await account.hideCloud(id), { outcome: 'unsupported' })
  hosted.clouds().change(id, { status: 'ended' })
  await account.refresh()
  assert.deepEqual([await account.hideCloud(id), listed(id)], [{ outcome: 'removed' }, undefined])
  assert.deepEqual(await account.hideCloud(acme), { outcome: 'unsupported' })

  const wrong = [
    () => account.addCloud({ ...wanted, name: '' }),
    () => account.addCloud({ ...wanted, interval: 'week' as 'month' }),
    () => account.addCloud({ ...wanted, source: 'app_website' as 'app_menu' }),
    () => account.addOrganization({ name: 'B', color: 'url(x)' as 'rose' }),
    () => account.setCloudColor(id, 'chartreuse'),
    () => account.setCloudColor('../c', 'rose'),
    () => account.hideCloud('../c'),
  ]
  for (const ask of wrong) await assert.rejects(ask(), /^Error: Invalid/)
})
