import assert from 'node:assert/strict'
import { test } from 'node:test'
import { TOKEN_PREFIXES } from '../../ground/token-forms.ts'
import { createMadeUpAccounts } from './made-up-accounts.ts'

const email = (who: string) => `${who}@example.org`

test('a further account is added beside the one in use, and each is one click from the other', async (t) => {
  const { launch, files, seen, asked, signIns, facts } = await createMadeUpAccounts(t)
  const { accounts, add, who, id, code } = await launch()
  assert.deepEqual(await add('one'), { outcome: 'switched', email: email('one') })
  assert.equal(files.saved, null)

  await accounts.addStart(email('two'))
  assert.deepEqual(await accounts.addVerify(code() === '12345678' ? '87654321' : '12345678'), {
    outcome: 'wrong-code',
    triesLeft: 4,
  })
  assert.deepEqual(who(), ['one'])
  const answer = await accounts.addVerify(code())
  assert.deepEqual(answer, { outcome: 'switched', email: email('two') })
  assert.deepEqual([who(), accounts.count()], [['two', 'one'], 2])
  // What an older app checks, and no more.
  assert.deepEqual(Object.keys(Object(files.active)).sort(), ['account', 'device', 'expiresAt', 'origin', 'token'])
  assert.doesNotMatch(JSON.stringify([answer, accounts.others()]), new RegExp(TOKEN_PREFIXES.device))

  seen()
  asked()
  // Meanwhile both are there, each once.
  facts.look = () => {
    const there = [accounts.listed(), ...accounts.others()].flatMap((row) => row?.email ?? [])
    assert.deepEqual([there.sort(), accounts.count()], [[email('one'), email('two')], 2])
  }
  const change = accounts.switchTo(id('one'))
  // Whoever asks at the same moment waits for it, too.
  assert.deepEqual([await accounts.handedOver(), who()], [true, ['one', 'two']])
  assert.deepEqual(await change, { outcome: 'switched' })
  assert.deepEqual(asked(), ['GET session one'])
  assert.deepEqual(seen(), [
    ...['note two', 'saved: one two', 'active: one', 'saved: two', 'stop two', 'take away two', 'bring back one'],
    ...['window', 'tell'],
  ])
  facts.look = () => {}
  assert.deepEqual(await accounts.switchTo(id('one')), { outcome: 'switched' })
  assert.deepEqual([seen(), signIns()], [[], ['one live', 'two live']])
})

test('whatever fails in a change of account, nobody is lost, nobody half in use, and no sign-in stays that nothing can end', async (t) => {
  const whole = ['stop one', 'take away one', 'bring back two', 'window']
  const cases = [
    // What fails, who is in use and waits then, the sign-in of one@, and what ran from there on.
    { does: 'switch', fails: 'note one', left: 'one two', one: 'live', ran: [] },
    { does: 'switch', fails: 'saved: two one', left: 'one two', one: 'live', ran: [] },
    { does: 'switch', fails: 'active: two', left: 'one two', one: 'live', ran: ['window', 'tell'] },
    { does: 'switch', fails: 'saved: one', left: 'two one', one: 'live', ran: [...whole, 'tell'] },
    { does: 'switch', fails: 'stop one', left: 'two one', one: 'live', ran: [...whole.slice(1), 'tell'] },
    // What stayed in the window is tried once more.
    {
      does: 'switch',
      fails: 'take away one',
      left: 'two one',
      one: 'live',
      ran: [...whole.slice(2), 'tell', 'take away one'],
    },
    { does: 'leave', fails: 'saved: two', left: 'one two', one: 'live', ran: [] },
    { does: 'leave', fails: 'active: two', left: 'one two', one: 'live', ran: ['window', 'tell'] },
    { does: 'leave', fails: 'saved: gone', left: 'two', one: 'ended', ran: [...whole, 'forget one', 'tell'] },
    { does: 'leave', fails: 'bring back two', left: 'two', one: 'ended', ran: ['window', 'forget one', 'tell'] },
    { does: 'leave last', fails: 'stop one', left: 'one', one: 'live', ran: ['window', 'tell'] },
    {
      does: 'leave last',
      fails: 'active: gone',
      left: '',
      one: 'ended',
      ran: ['take away one', 'window', 'forget one', 'tell'],
    },
    {
      does: 'leave last',
      fails: 'take away one',
      left: '',
      one: 'ended',
      ran: ['window', 'forget one', 'tell', 'take away one'],
    },
  ]
  for (const { does, fails, left, one, ran } of cases) {
    const { launch, seen, spoil, signIns } = await createMadeUpAccounts(t)
    const { accounts, add, who, id, client } = await launch()
    if (does !== 'leave last') await add('two')
    await add('one')
    seen()
    spoil.what = new RegExp(`^${fails}$`)
    await assert.rejects(does === 'switch' ? accounts.switchTo(id('two')) : accounts.signOut(id('one')), fails)
    await accounts.idle()
    const all = seen()
    assert.deepEqual(
      [who().join(' '), signIns().at(-1), all.slice(all.indexOf(fails) + 1)],
      [left, `one ${one}`, ran],
      `${does}, ${fails}`,
    )
    // The client is never left quiet.
    if (left) assert.equal((await client.refresh()).status, 'connected')
  }
})

test('a kill at any step of a switch leaves both accounts signed in', async (t) => {
  const steps = ['note one', 'saved: two one', 'active: two', 'saved: one', 'stop one', 'bring back two']
  for (const [at, step] of steps.entries()) {
    const { launch, spoil, clock, signIns, asked } = await createMadeUpAccounts(t)
    const first = await launch()
    await first.add('two')
    await first.add('one')
    spoil.killAt = new RegExp(`^${step}$`)
    void first.accounts.switchTo(first.id('two'))
    await clock.pass(1_000)
    spoil.killAt = /^$/
    asked()
    const second = await launch()
    const [inUse, other] = at < 3 ? ['one', 'two'] : ['two', 'one']
    assert.deepEqual([second.who(), second.accounts.count()], [[inUse, other], 2], step)
    // What leaves the list only now can take a Cloud along that both reach.
    const isLate = ['saved: one', 'stop one'].includes(step)
    assert.deepEqual(asked(), Array(isLate ? 2 : 1).fill(`GET session ${inUse}`), step)
    assert.deepEqual(signIns(), ['two live', 'one live'])
  }
})

test('an account leaves this computer wholly, whether it is in use or waits, also when the service is out of reach', async (t) => {
  const { launch, hosted, files, seen, signIns, facts, clock } = await createMadeUpAccounts(t)
  const { accounts, add, who, id, lines, client } = await launch()
  for (const name of ['three', 'two', 'one']) await add(name)
  facts.hold = 'moving'
  seen()
  assert.deepEqual(await accounts.signOut(id('one')), { outcome: 'moving' })
  assert.deepEqual(await accounts.switchTo(id('two')), { outcome: 'moving' })
  // Nothing of the account in use is touched.
  assert.deepEqual(await accounts.signOut(id('three')), { outcome: 'signed-out' })
  assert.deepEqual(
    [seen(), who()],
    [
      ['saved: two', 'forget three', 'tell'],
      ['one', 'two'],
    ],
  )
  facts.hold = undefined

  await hosted.stop()
  assert.deepEqual(await accounts.signOut(id('one')), { outcome: 'signed-out' })
  assert.match(lines.join('\n'), /accounts: signed out here only \(/)
  assert.deepEqual([who(), files.saved], [['two'], null])
  await hosted.start()
  const next = await launch()
  assert.deepEqual(next.who(), ['two'])
  // Nothing of theirs stays in the window until the service answers.
  hosted.wish({ wishes: [{ at: 'DELETE ', after: 5_000 }] })
  assert.deepEqual(await next.accounts.signOut(id('two')), { outcome: 'signed-out' })
  assert.ok(seen().includes('take away two'))
  assert.deepEqual([next.who(), next.accounts.count(), files.active], [[], 0, null])
  await clock.pass(5_000)
  assert.deepEqual(signIns(), ['three ended', 'two ended', 'one live'])
  client.close()
})

test('who signs in again while their sign-out still goes on is given back the places that it takes', async (t) => {
  const { launch, facts, asked } = await createMadeUpAccounts(t)
  const { client, accounts, add, code, id, who } = await launch()
  await add('one')
  facts.goodbyes = async () => {
    await client.emailStart('one@example.org')
    await client.emailVerify(code())
    asked()
  }
  await accounts.signOut(id('one'))
  assert.deepEqual([who(), asked()], [['one'], ['GET session one']])
})

test('a new sign-in takes the place of the one before, and ends itself where that is in use and good', async (t) => {
  const { launch, hosted, facts, spoil, signIns } = await createMadeUpAccounts(t)
  const { accounts, add, who, client, approve } = await launch()
  await add('one')
  assert.deepEqual(await add('one'), { outcome: 'already', email: email('one') })
  assert.deepEqual(signIns(), ['one live', 'one ended'])

  // While a move holds the account in use, others wait; but it may take its own new sign-in.
  facts.hold = 'moving'
  assert.equal((await add('two')).outcome, 'added')
  assert.deepEqual(who(), ['one', 'two'])
  hosted.accounts().endDevice(client.state().deviceId ?? '')
  assert.equal((await client.refresh()).status, 'reauth-required')
  assert.equal((await add('one')).outcome, 'switched')
  assert.deepEqual([client.state().status, who()], ['connected', ['one', 'two']])
  facts.hold = undefined

  // The browser's way tells once how it ended.
  const { outcome } = await accounts.addBrowser()
  assert.deepEqual([outcome, accounts.addResult()], ['browser', undefined])
  await approve('two')
  assert.deepEqual(
    [accounts.addResult(), accounts.addResult()],
    [{ outcome: 'switched', email: email('two') }, undefined],
  )
  assert.deepEqual(signIns().slice(-2), ['one live', 'two live'])

  // The service ended it while it waited.
  hosted.accounts().endDevice(client.state().deviceId ?? '')
  await add('one')
  assert.equal((await add('two')).outcome, 'switched')
  assert.deepEqual([client.state().status, who()], ['connected', ['two', 'one']])

  // What fails, or is called off, leaves no sign-in behind.
  spoil.what = /^active/
  await assert.rejects(add('three'))
  spoil.what = /^$/
  await accounts.addStart(email('three'))
  accounts.addCancel()
  assert.deepEqual(await accounts.addVerify('12345678'), { outcome: 'expired' })
  assert.deepEqual([signIns().at(-1), who()], ['three ended', ['two', 'one']])
})

test('sign-ins that this app can’t read now are left alone, and the first good one takes over when nobody is in use', async (t) => {
  const { launch, files, spoil } = await createMadeUpAccounts(t)
  const first = await launch()
  for (const name of ['one', 'two', 'three']) await first.add(name)
  const { active, saved } = structuredClone(files)
  const [one, two] = Object(saved).accounts

  spoil.what = /^read saved/
  const locked = await launch()
  assert.equal(locked.accounts.count(), 2)
  await assert.rejects(locked.accounts.switchTo(locked.id('one')))
  spoil.what = /^$/
  await locked.client.refresh()
  await locked.accounts.idle()
  assert.deepEqual(
    [await locked.accounts.switchTo('nobody'), locked.who()],
    [{ outcome: 'gone' }, ['three', 'one', 'two']],
  )

  files.saved = { v: 2, accounts: [one] }
  const old = await launch()
  for (const change of [old.accounts.switchTo(old.id('one')), old.accounts.signOut(old.id('three')), old.add('four')]) {
    await assert.rejects(change, /newer version/)
  }
  assert.deepEqual(files, { active, saved: { v: 2, accounts: [one] } })

  Object.assign(files, {
    active: null,
    saved: {
      v: 1,
      accounts: [{ ...one, expiresAt: 1 }, { ...one, token: 'x' }, { ...one, origin: 'https://b.test' }, two],
    },
  })
  const next = await launch()
  assert.deepEqual(next.who(), ['two', 'one'])
  assert.deepEqual(next.accounts.others(), [{ ...one.account, signIn: true }])
  assert.deepEqual(await next.accounts.switchTo(one.account.id), { outcome: 'sign-in', email: email('one') })
})

test('who signs in again as somebody else finds nothing of the one before', async (t) => {
  for (const [who, then] of [
    ['one', ['active: gone', 'active: one']],
    ['two', ['active: gone', 'active: two', 'take away one', 'window']],
  ] as const) {
    const { launch, hosted, seen } = await createMadeUpAccounts(t)
    const { client, add, approve } = await launch()
    await add('one')
    hosted.accounts().endDevice(client.state().deviceId ?? '')
    await client.refresh()
    seen()
    await client.signInAgain()
    await approve(who)
    assert.deepEqual([client.state().account?.email, seen()], [email(who), then])
  }
})

test('a sign-in that can’t be read leaves nothing in the window once it is given up, also after a kill', async (t) => {
  for (const killed of [false, true]) {
    const { launch, seen, spoil, clock } = await createMadeUpAccounts(t)
    const { add } = await launch()
    await add('one')
    spoil.what = /^read/
    const { client } = await launch()
    seen()
    spoil.what = /^$/
    if (killed) spoil.killAt = /^take away/
    await client.signOut()
    await clock.pass(1_000)
    assert.deepEqual(seen(), ['active: gone', 'take away one', ...(killed ? [] : ['window', 'tell'])])
    if (!killed) continue
    spoil.killAt = /^$/
    await launch()
    assert.deepEqual(seen(), ['take away one', 'window', 'tell'])
  }
})

test('a sign-in that could only be kept in memory waits like any other, and its sign-out ends it whatever fails', async (t) => {
  for (const change of ['switchTo', 'signOut'] as const) {
    const { launch, spoil, clock, signIns } = await createMadeUpAccounts(t)
    const before = await launch()
    await before.add('two')
    await before.add('one')
    spoil.what = /^(read )?active/
    const { accounts, client, approve, who, id } = await launch()
    await clock.pass(180_000)
    await client.resetSaved()
    await client.begin()
    await approve('three')
    assert.deepEqual([who(), client.state().unsaved], [['three', 'two'], true])

    if (change === 'switchTo') {
      spoil.what = /^$/
      await accounts.switchTo(id('two'))
      assert.deepEqual([who(), signIns().at(-1)], [['two', 'three'], 'three live'])
    } else {
      await assert.rejects(accounts.signOut(id('three')), /no active: two/)
      assert.deepEqual([who(), signIns().at(-1)], [['two'], 'three ended'])
    }
  }
})

test('more accounts than the file can hold are refused before anything is written', async (t) => {
  const { launch, files, signIns, seen } = await createMadeUpAccounts(t)
  const { add } = await launch()
  await add('one')
  const record = Object(files.active)
  const accounts = Array.from({ length: 300 }, (_, at) => ({
    ...record,
    account: { id: `a${at}`, email: email(`a${at}`) },
  }))
  files.saved = { v: 1, accounts }
  seen()
  await assert.rejects(add('two'), /No further account/)
  assert.deepEqual([seen(), signIns()], [[], ['one live', 'two ended']])
})
