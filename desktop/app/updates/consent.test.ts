import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { createDesktopPrefs } from '../preferences/desktop-prefs.ts'
import type { PageKindOf } from '../preferences/page-kinds.ts'
import { createUpdatesConsent, UPDATES_CONSENT_VERSION as version } from './consent.ts'
import { installConsentChannels } from './consent-channels.ts'
import type { UpdatesConsentStatus } from './consent-record.ts'
import type { ConsentClient } from './consent-sending.ts'

const [a, b] = ['a@example.com', 'b@example.com'] as const
const receiptOf = (email: string) => email.replace(/\W/g, '_').padEnd(43, '_')
const yes = (email?: string) => ({ status: 'opted_in', email })
const no = { status: 'withdrawn' }

/** One computer after another beside the service, which fails or holds back single answers when it is told to. */
async function madeUp() {
  const clock = createMadeUpClock()
  await clock.pass(1)
  let file: unknown = {}
  const asked: string[] = []
  const answers: Record<string, { status: UpdatesConsentStatus; textVersion: string }> = {}
  const listed = new Set<string>()
  /** Whose next opt-in counts, though its answer gets lost. */
  const lost = new Set<string>()
  let fates: { ask: string; fate: Promise<unknown> }[] = []
  let account: { id: string; email: string } | undefined

  async function ask(said: string) {
    asked.push(said)
    const next = fates.find(({ ask }) => said.startsWith(ask))
    fates = fates.filter((other) => other !== next)
    await next?.fate
  }
  const client: ConsentClient = {
    state: () => ({ status: account ? 'connected' : 'signed-out', account }),
    async updatesConsent() {
      const by = account?.id ?? ''
      await ask(`read ${by}`)
      return { cloudContractVersion: 1, consent: answers[by] ?? null }
    },
    async recordUpdatesConsent(status, textVersion) {
      const by = account?.id ?? ''
      await ask(`${by} ${status}`)
      answers[by] = { status, textVersion }
    },
    async updatesConsentByEmail({ email }) {
      await ask(`yes ${email}`)
      listed.add(email)
      if (lost.delete(email)) throw new Error('no answer came')
      return receiptOf(email)
    },
    async withdrawUpdatesConsent({ receipt }) {
      const email = [a, b].find((one) => receiptOf(one) === receipt) ?? ''
      await ask(`no ${email}`)
      listed.delete(email)
    },
  }
  const fail = (ask: string, error: object = new Error('down')) => {
    const fate = Promise.reject(error)
    fate.catch(() => {})
    fates.push({ ask, fate })
  }

  return {
    clock,
    answers,
    lost,
    fail,
    hold(ask: string) {
      const { promise: fate, resolve: release, reject } = Promise.withResolvers<void>()
      fates.push({ ask, fate })
      return { release, refuse: () => reject(new Error('down')) }
    },
    signIn(id?: string) {
      account = id ? { id, email: `${id}@account.example` } : undefined
      return client.state()
    },
    launch({ available = true } = {}) {
      const prefs = createDesktopPrefs({
        read: () => file,
        write(value) {
          file = JSON.parse(JSON.stringify(value))
        },
      })
      const consent = createUpdatesConsent({
        prefs,
        account: () => client,
        available: () => available,
        clock,
        random: () => 0.5,
      })
      return { ...consent, prefs, record: prefs.updatesConsent }
    },
    /** What the service was asked since the last look. */
    asked: () => asked.splice(0),
    listed: () => [...listed],
  }
}
type World = Awaited<ReturnType<typeof madeUp>>

test('the person is asked once, and a No is nobody’s business but theirs', async () => {
  const { launch, asked, clock } = await madeUp()
  const nothing = { available: true, due: true, status: null, signedIn: false, email: null, version }
  const first = launch()
  assert.deepEqual(await first.state(), nothing)
  await assert.rejects(first.choose({ status: 'subscribed' }), /^Error: Choose opted_in, declined or withdrawn\.$/)
  await assert.rejects(first.choose(yes('nobody')), /^Error: Enter a valid email address\.$/)
  assert.equal(first.record(), null)
  assert.deepEqual(await first.choose({ status: 'declined' }), { ...nothing, due: false, status: 'declined' })
  assert.deepEqual(first.record(), { status: 'declined', version, at: clock.now() })
  assert.equal((await launch().state()).due, false)

  const elsewhere = launch({ available: false })
  assert.deepEqual(await elsewhere.state(), { ...nothing, available: false, due: false })
  await assert.rejects(elsewhere.choose(no), /^Error: Product updates are not available in this app\.$/)
  await elsewhere.sync()
  assert.deepEqual(asked(), [])
})

test('a Yes by e-mail alone reaches the service once it answers, and can be taken back', async () => {
  const { launch, fail, asked, listed } = await madeUp()
  for (const start of [(one: ReturnType<World['launch']>) => one.choose(yes(' A@Example.com ')), sync]) {
    fail('yes')
    const down = launch()
    await start(down)
    assert.deepEqual([down.record()?.pending, down.record()?.receipt], [true, undefined])
  }
  const up = launch()
  await up.sync()
  assert.deepEqual(asked(), [`yes ${a}`, `yes ${a}`, `yes ${a}`])
  assert.deepEqual([up.record()?.pending, up.record()?.receipt, (await up.state()).email], [undefined, receiptOf(a), a])
  assert.deepEqual(listed(), [a])
  const left = await up.choose(no)
  assert.deepEqual([left.status, left.email, asked(), listed()], ['withdrawn', null, [`no ${a}`], []])
})
const sync = (one: ReturnType<World['launch']>) => one.sync().catch(() => {})

const overtakenBy =
  (choice: object) =>
  async ({ launch, hold }: World) => {
    const one = launch()
    const first = hold('yes')
    const both = [one.choose(yes(a)), settle().then(() => one.choose(choice))]
    await settle()
    first.release()
    await Promise.all(both)
  }
/** Each: what the person does, what the service is asked, and who gets e-mails in the end. */
const crossings: Record<string, [does: (world: World) => Promise<unknown>, asks: string[], listed: string[]]> = {
  'another address while the first is on its way': [overtakenBy(yes(b)), [`yes ${a}`, `no ${a}`, `yes ${b}`], [b]],
  'taken back while it is on its way': [overtakenBy(no), [`yes ${a}`, `no ${a}`], []],
  'away from an address and back while it is sent again': [
    async ({ launch, hold }) => {
      const one = launch()
      await one.choose(yes(a))
      const again = hold('yes')
      const all = [one.choose(yes()), settle().then(() => Promise.all([one.choose(yes(b)), one.choose(yes(a))]))]
      await settle()
      again.release()
      await Promise.all(all)
    },
    [`yes ${a}`, `yes ${a}`, `yes ${a}`],
    [a],
  ],
  'another address while the earlier one can’t be withdrawn': [
    async ({ launch, fail }) => {
      const one = launch()
      await one.choose(yes(a))
      fail('no')
      await one.choose(yes(b))
      await launch().sync()
    },
    [`yes ${a}`, `no ${a}`, `no ${a}`, `yes ${b}`],
    [b],
  ],
  'back at an address that couldn’t be withdrawn': [
    async ({ launch, fail }) => {
      const one = launch()
      await one.choose(yes(a))
      fail('no')
      await one.choose(yes(b))
      await launch().choose(yes(a))
    },
    [`yes ${a}`, `no ${a}`, `yes ${a}`],
    [a],
  ],
  'a receipt to withdraw of which nobody knows whose it is': [
    async ({ launch }) => {
      const { prefs, sync } = launch()
      const replacedReceipts = [receiptOf(a)]
      prefs.setUpdatesConsent({ status: 'opted_in', version, at: 1, email: a, pending: true, replacedReceipts })
      await sync()
    },
    [`yes ${a}`],
    [a],
  ],
  'taken back after its answer got lost': [
    async ({ launch, lost }) => {
      lost.add(a)
      await launch().choose(yes(a))
      await launch().choose(no)
    },
    [`yes ${a}`, `yes ${a}`, `no ${a}`],
    [],
  ],
  'another address after the answer for the first got lost': [
    async ({ launch, lost }) => {
      lost.add(a)
      const one = launch()
      await one.choose(yes(a))
      await one.choose(yes(b))
    },
    [`yes ${a}`, `yes ${a}`, `no ${a}`, `yes ${b}`],
    [b],
  ],
  'an account’s No after the answer for an address got lost': [
    async ({ launch, lost, signIn, answers }) => {
      answers.ana = { status: 'declined', textVersion: version }
      lost.add(a)
      const one = launch()
      await one.choose(yes(a))
      signIn('ana')
      await one.state()
    },
    [`yes ${a}`, `yes ${a}`, 'read ana', `no ${a}`],
    [],
  ],
  'taken back before the service could be reached': [
    async ({ launch, fail }) => {
      fail('yes', new TypeError('fetch failed', { cause: { code: 'ECONNREFUSED' } }))
      const one = launch()
      await one.choose(yes(a))
      await one.choose(no)
    },
    [`yes ${a}`],
    [],
  ],
  'an account that has no answer of its own': [
    async ({ launch, signIn, clock }) => {
      const one = launch()
      await one.choose(yes(a))
      const { at } = one.record() ?? {}
      await clock.pass(5)
      one.accountChanged(signIn('ana'))
      await one.sync()
      assert.deepEqual(one.record(), { status: 'opted_in', version, at, account: 'ana', email: a })
    },
    [`yes ${a}`, 'read ana', 'ana opted_in', `no ${a}`],
    [],
  ],
  'an account that has said No': [
    async ({ launch, signIn, answers }) => {
      answers.ana = { status: 'declined', textVersion: '2026-10-24' }
      const one = launch()
      await one.choose(yes(a))
      signIn('ana')
      assert.equal((await one.state()).status, 'declined')
      assert.equal(one.record()?.version, '2026-10-24')
    },
    [`yes ${a}`, 'read ana', `no ${a}`],
    [],
  ],
}
for (const [name, [does, asks, listed]] of Object.entries(crossings))
  test(`the last answer counts, and no e-mail goes on unwanted: ${name}`, async () => {
    const world = await madeUp()
    await does(world)
    assert.deepEqual([world.asked(), world.listed()], [asks, listed])
    const after = world.launch().record()
    assert.deepEqual([after?.pending, after?.replacedReceipts], [undefined, undefined])
  })

test('what the service no longer knows counts as withdrawn', async () => {
  const { launch, fail, asked } = await madeUp()
  const unknown = Object.assign(new Error('Cloud request failed.'), { code: 'unknown_receipt' })
  const one = launch()
  await one.choose(yes(a))
  fail('no', unknown)
  await one.choose(yes(b))
  fail('no', unknown)
  await one.choose(no)
  assert.equal(one.record()?.pending, undefined)
  await launch().sync()
  assert.deepEqual(asked(), [`yes ${a}`, `no ${a}`, `yes ${b}`, `no ${b}`])
})

test('an account’s answer is read at its sign-in and then every ten minutes that somebody looks', async () => {
  const { launch, signIn, answers, asked, clock, fail } = await madeUp()
  answers.ana = { status: 'opted_in', textVersion: version }
  const one = launch()
  const state = signIn('ana')
  const { due, email } = await one.state()
  assert.deepEqual([due, email], [false, 'ana@account.example'])
  one.accountChanged(state)
  answers.ana = { status: 'withdrawn', textVersion: version }
  await clock.pass(599_999)
  assert.equal((await one.state()).status, 'opted_in')
  assert.deepEqual(asked(), ['read ana'])
  await clock.pass(1)
  assert.equal((await one.state()).status, 'withdrawn')

  // A failure is waited out for the account that met it alone.
  await clock.pass(600_000)
  fail('read')
  for (const _ of [1, 2]) await one.state()
  assert.deepEqual(asked(), ['read ana', 'read ana'])
  signIn('ben')
  assert.deepEqual([(await one.state()).due, asked()], [true, ['read ben']])
  signIn('ana')
  await clock.pass(60_000)
  await one.state()
  assert.deepEqual(asked(), ['read ana'])
})

test('a look waits for the service for so long, and the answer comes behind it', async () => {
  const { launch, signIn, answers, hold, clock } = await madeUp()
  answers.ana = { status: 'declined', textVersion: version }
  signIn('ana')
  const one = launch()
  const slow = hold('read')
  const look = one.state()
  await clock.pass(8_000)
  assert.equal((await look).due, true)
  slow.release()
  await one.sync()
  assert.equal((await one.state()).status, 'declined')
})

test('no account is given another’s answer, and none is lost while another is signed in', async () => {
  const { launch, signIn, answers, asked, hold, fail } = await madeUp()
  const one = launch()
  signIn('ana')
  const lost = hold('ana')
  const given = one.choose({ ...no, email: b })
  await settle()
  signIn('ben')
  lost.refuse()
  assert.deepEqual([(await given).due, asked()], [true, ['ana withdrawn', 'read ben']])
  await one.choose({ status: 'declined' })
  assert.deepEqual([answers.ben?.status, answers.ana], ['declined', undefined])

  const later = launch()
  fail('ana')
  signIn('ana')
  assert.equal((await later.state()).status, 'withdrawn')
  // It arrives once somebody else is signed in: the service has it all the same.
  const late = hold('ana')
  const again = launch()
  const sent = again.sync()
  await settle()
  signIn('ben')
  late.release()
  await sent
  assert.equal(answers.ana?.status, 'withdrawn')
  answers.ana = { status: 'opted_in', textVersion: version }
  signIn('ana')
  asked()
  assert.deepEqual([(await again.state()).status, asked()], ['opted_in', ['read ana']])
})

test('an answer isn’t sent for whoever signs in while an earlier one is withdrawn', async () => {
  const { launch, signIn, answers, hold } = await madeUp()
  const one = launch()
  await one.choose(yes(a))
  signIn('ana')
  const slow = hold('no')
  const given = one.choose({ status: 'declined' })
  await settle()
  signIn('ben')
  slow.release()
  await given
  assert.deepEqual(answers, {})
  signIn('ana')
  await one.state()
  assert.equal(answers.ana?.status, 'declined')
})

test('this computer’s page and My Cloud’s may ask and answer, and no other server’s', async () => {
  const { launch } = await madeUp()
  const { shell, inside, openPage } = createMemoryShell()
  const [local, cloud, server] = await Promise.all(
    ['local', 'cloud', 'server'].map((at) => openPage(`https://${at}.example/`)),
  )
  assert.ok(local && cloud && server)
  const pageKind: PageKindOf = ({ page }) => (page === local ? 'local' : page === cloud ? 'cloud' : 'server')
  const consent = launch()
  installConsentChannels({ hub: shell.hub, pageKind, consent: async () => consent })
  await inside(cloud).call('updates-consent:choose', { status: 'declined' })
  assert.equal(Object(await inside(local).call('updates-consent:state')).status, 'declined')
  for (const channel of ['updates-consent:state', 'updates-consent:choose'])
    await assert.rejects(inside(server).call(channel, yes()), {
      message: new RegExp(`${channel} is only available in this app's window`),
    })
})
