import './journeys/stage.ts'
import assert from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { test } from 'node:test'
import { MINUTE, openLife } from './journeys/life.ts'
import { pass } from './journeys/made-up-time.ts'
import { settle } from './support/made-up-clock.ts'

/** Ana's bots have moved to My Cloud, or she keeps them here. She also has a server, Garage, and is in a team, Acme. */
async function evening(t: { after(run: () => unknown): void }, { keeps = false } = {}) {
  const life = await openLife(1)
  t.after(life.end)
  const { laptop, garage } = life
  await laptop.start()
  await laptop.ask('workspaces:add', 'link', garage.origin, garage.admit())
  await laptop.ask('workspaces:this-computer')
  await life.signIn('ana@example.com')
  if (keeps) await laptop.ask('one-home:keep-set', true)
  laptop.leave()
  while (!keeps && life.journal().phase !== 'done') await pass(MINUTE)
  laptop.touch()

  const shown = () => new URL(laptop.shown()).origin
  const post = (route: string, body: object) =>
    laptop.fetch(shown() + route, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
  return {
    ...life,
    shown,
    newWorkspace: (name: string) => laptop.askOnSheet('workspaces:local-new', name),
    /** A bot of the workspace on screen is busy for so many seconds. */
    async workFor(seconds: number) {
      await post('/api/bots', { id: 'busy', name: 'Busy' })
      await post('/api/bots/busy/messages', { text: `work ${seconds}`, threadId: 'one', sendId: 'one' })
    },
    async sheet() {
      const { places } = (await laptop.askOnSheet('workspaces:places')) as { places: { id: string; name: string }[] }
      return (name: string) => laptop.clickOnSheet(places.find((place) => place.name === name)?.id ?? '')
    },
  }
}

test('a workspace that waited for another one’s work leaves the window to the link that was clicked since', async (t) => {
  const { laptop, cloud, shown, newWorkspace, workFor } = await evening(t)
  await newWorkspace('Work')
  await workFor(60)
  await newWorkspace('Waits')
  laptop.openLink('marlzelk://cloud')
  await pass(2 * MINUTE)
  assert.equal(shown(), cloud.origin)

  // The link opens My Cloud just as well where nothing is in the window yet.
  await laptop.quit()
  await laptop.start(['marlzelk://cloud'])
  assert.equal(shown(), cloud.origin)
})

test('a server that turns out to be away leaves the window to the team that was clicked since', async (t) => {
  const { acme, sheet, shown, trouble } = await evening(t)
  const click = await sheet()
  // It still said that it is there.
  trouble('garage', { nth: 2, after: 2_000, fate: 'lost' })
  trouble('hosted', { after: 4_000 })
  click('Garage')
  await pass(500)
  click('Acme')
  await pass(MINUTE)
  assert.equal(shown(), acme.origin)
})

test('the box that says that a server is silent closes with the next click on a place', async (t) => {
  const { laptop, acme, sheet, shown, trouble } = await evening(t)
  const click = await sheet()
  const boxes = () => laptop.desktop().seen.boxes.filter(({ message }) => message === 'Garage can’t be reached')
  trouble('garage', { fate: 'lost' })
  for (const _ of [1, 2]) {
    click('Garage')
    await pass(MINUTE)
  }
  assert.equal(boxes().length, 1)
  click('Acme')
  await pass(MINUTE)
  assert.deepEqual([shown(), boxes()], [acme.origin, []])
})

test('the window says at once which place opens, and its own name again for whoever stays', async (t) => {
  const { laptop, acme, sheet, shown, trouble } = await evening(t)
  const click = await sheet()
  const title = () => laptop.desktop().shell.windows.all()[0]?.title()
  click('Acme')
  await pass(MINUTE)
  const name = title()
  trouble('garage', { fate: 'lost' })
  click('Garage')
  await pass(500)
  assert.deepEqual([title(), shown()], ['Opening Garage…', acme.origin])
  await pass(MINUTE)
  await laptop.desktop().person.answer('Cancel')
  await pass(1_000)
  assert.deepEqual([title(), name], [name, 'Marlzelk — Acme'])
})

test('bots that come home leave a person where they are, also when the app opens again for them', async (t) => {
  const { hosted, cloud, acme, sheet, journal, shown } = await evening(t)
  const click = await sheet()
  click('Acme')
  await pass(MINUTE)
  hosted.clouds().end(cloud.identity())
  for (const phase of ['home-again', 'back']) {
    while (journal().phase !== phase) await pass(1_000)
    await pass(5_000)
    assert.equal(shown(), acme.origin, phase)
  }
})

test('a click on this computer in the middle of a change of account counts as well', async (t) => {
  const { laptop, sheet, signInBeside, trouble } = await evening(t)
  await signInBeside('ben@example.com')
  const click = await sheet()
  trouble('hosted', { after: 4_000 })
  click('My Cloud')
  await pass(1_000)
  click('This computer')
  await pass(MINUTE)
  const { profile } = Object(await laptop.ask('workspaces:state'))
  assert.deepEqual([profile, laptop.desktop().seen.boxes], ['default', []])
})

test('a click on a Cloud that two accounts reach counts, also from a list that was read before they changed', async (t) => {
  const { acme, sheet, signInBeside, shown } = await evening(t)
  await signInBeside('ben@example.com')
  const click = await sheet()
  click('My Cloud')
  await pass(500)
  click('Acme')
  await pass(MINUTE)
  assert.equal(shown(), acme.origin)
})

test('a server that is clicked just before another account takes over keeps the window, also while its page is on its way', async (t) => {
  const { garage, sheet, signInBeside, trouble, shown } = await evening(t)
  await signInBeside('ben@example.com')
  const click = await sheet()
  for (let turns = 1; turns <= 3; turns += 1) {
    click('My Cloud')
    await pass(MINUTE)
    trouble('garage', { nth: 2, times: 1, after: 3_000 })
    click("Ben's Cloud")
    for (let turn = 0; turn < turns; turn += 1) await settle()
    click('Garage')
    await pass(MINUTE)
    assert.equal(shown(), garage.origin)
  }
})

test('another account’s Cloud opens also while a bot works in a workspace on this computer', async (t) => {
  const { bens, sheet, signInBeside, newWorkspace, workFor, shown } = await evening(t, { keeps: true })
  await signInBeside('ben@example.com')
  const click = await sheet()
  await newWorkspace('Work')
  await pass(MINUTE)
  await workFor(3_600)
  for (const place of ['My Cloud', "Ben's Cloud"]) {
    click(place)
    await pass(MINUTE)
  }
  assert.equal(shown(), bens.origin)
})

test('an account that comes into use without a click on a place takes one sign-in code for its Cloud', async (t) => {
  const { laptop, hosted, bens, signInBeside, shown } = await evening(t)
  hosted.wish({ record: true })
  const codes = () => hosted.asked().filter(({ url }) => url.endsWith('/pairing')).length
  await signInBeside('ben@example.com')
  await pass(MINUTE)
  assert.deepEqual([shown(), codes()], [bens.origin, 1])
  const { active } = Object(await laptop.askOnSheet('accounts:list'))
  await laptop.askOnSheet('accounts:sign-out', active.id)
  await pass(MINUTE)
  assert.equal(codes(), 2)
})

test('a Cloud that forgot this computer gets it back also while a click waits for a bot’s work', async (t) => {
  const { laptop, cloud, newWorkspace, workFor } = await evening(t, { keeps: true })
  await pass(MINUTE)
  await workFor(3_600)
  await newWorkspace('Waits')
  cloud.endSessions()
  await pass(5 * MINUTE)
  const { kind } = Object(await (await laptop.see(`${cloud.origin}/api/auth/session`)).json())
  assert.equal(kind, 'session')
})

test('whoever signs out and quits at once is signed out, also while nobody answers, and right after a start', async (t) => {
  const { laptop, trouble, signIn } = await evening(t, { keeps: true })
  const silence = (...wishes: { fate: 'never' }[]) => {
    trouble('hosted', ...wishes)
    trouble('cloud', ...wishes)
  }
  for (const startsAnew of [false, true]) {
    if (startsAnew) await laptop.quit()
    silence({ fate: 'never' })
    if (startsAnew) await laptop.start()
    laptop.askAside('cloud-account:signOut')
    await pass(500)
    await laptop.quit()
    const left = readdirSync(laptop.file('')).filter((name) => name.startsWith('cloud-account'))
    assert.deepEqual(left, [], startsAnew ? 'after a start' : 'at any time')
    silence()
    await laptop.start()
    await signIn('ana@example.com')
  }
})

test('a link to a chat leads to the chats, also from the screen that says that a team is away', async (t) => {
  const { laptop, sheet, trouble } = await evening(t, { keeps: true })
  const click = await sheet()
  trouble('acme', { fate: 'lost' })
  click('Acme')
  await pass(10_000)
  laptop.openLink('marlzelk://thread/t1')
  await pass(10_000)
  const links = laptop.page().received.filter(([channel]) => channel === 'chat:open')
  assert.deepEqual([new URL(laptop.shown()).pathname, links], ['/', [['chat:open', 'marlzelk://thread/t1']]])
})

test('the window says that the app closes for the bots that came home, whatever was on screen, and shows no other place before', async (t) => {
  for (const [place, said] of [
    [undefined, ['?bots-home']],
    ['Garage', ['?bots-home']],
    // Its server turns to the folder of the bots that come.
    ['This computer', ['?bots-coming', '?bots-home']],
  ] as const) {
    const { laptop, journal, sheet, garage, shown } = await evening(t)
    const { seen } = laptop.desktop()
    await laptop.ask('one-home:keep-set', true)
    if (place) (await sheet())(place)
    if (place) await pass(10_000)
    laptop.leave()
    const before = laptop.shown()
    const pages = new Set<string>()
    while (seen.restarts.length === 0) {
      pages.add(laptop.shown())
      await pass(100)
    }
    pages.delete(before)
    assert.deepEqual([journal().phase, [...pages].map((page) => new URL(page).search)], ['back', said], place)
    if (place !== 'Garage') continue
    await pass(MINUTE)
    assert.equal(shown(), garage.origin, 'it is there again')
  }
})
