import assert from 'node:assert/strict'
import { mkdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Sender } from '../../../platform/hub.ts'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { createMadeUpLending } from '../../../test/support/made-up-lending.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { isHandSaved } from '../../places/environments/hand-saved.ts'
import { createLentBrowsing } from '../device-link/lent-browsing.ts'
import { checkFolder } from '../grants/folder-check.ts'
import { createFolders } from '../grants/folders.ts'
import { createLendingBoxes } from '../shown/boxes.ts'
import { lendingChannels } from './lending-channels.ts'
import { createServerLending } from './server-lending.ts'
import { createWish } from './wish.ts'

const SECOND = 1_000
const MINUTE = 60 * SECOND

/** Pages that ask for lending: this app's own, and those of servers on screen. */
async function open(t: TestContext) {
  const lending = await createMadeUpLending(t)
  const { shell, person, seen } = createMemoryShell()
  const { clock, facts, home, places } = lending
  const sharing = await lending.open()
  const wish = createWish(clock)
  const on = { screen: undefined as RemoteEntry | undefined }
  const settings: string[] = []
  const window = () => ({ alive: () => false, page: { url: () => `${on.screen?.origin}/` } }) as AppWindow
  const lookAtFolder = async (picked: Parameters<typeof checkFolder>[0]['picked'], { homeEdits = false }) =>
    checkFolder({ picked, home, homeEdits })
  const boxes = createLendingBoxes({ desk: shell.desk, window, lookAtFolder, t: englishText.t })
  const servers = createServerLending({
    sharing,
    boxes,
    folders: createFolders(lookAtFolder),
    activity: { list: () => [] },
    desk: shell.desk,
    window,
    places: () => facts.places,
    isCandidate: isHandSaved,
    othersAllowed: async () => facts.othersAllowed,
    shown: () => on.screen,
    openSettings: (id) => settings.push(id),
    wish,
    screen: {
      status: async () => ({ ready: false, lent: true, reason: 'permissions', fix: 'allow' }),
      allow: async () => settings.push('system'),
    },
    clock,
    t: englishText.t,
    log: (line) => assert.fail(line),
  })
  const rows = lendingChannels({
    open: async () => servers,
    browsing: async () =>
      createLentBrowsing({
        ...{ sharing, boxes, myCloud: () => places.cloud, hasBrowsers: true },
        lendTerminal: (on) => boxes.lendTerminal(on, () => sharing.lendTerminal(on)),
      }),
    settingsOnly: (_channel, handler) => handler,
    isOwnPage: (from) => (from as unknown) === 'ours',
    placeAsking: (from) => ((from as unknown) === 'its' ? on.screen : undefined),
    wish,
  })
  const ask = async (from: 'ours' | 'its' | 'frame', channel: string, ...values: unknown[]) =>
    rows.find((row) => row.channel === channel)?.answer(from as unknown as Sender, ...values)
  const connects = () => lending.told.filter(({ route }) => route === 'connect').map(({ body }) => Object(body))
  return {
    ...lending,
    running: lending.servers,
    sharing,
    servers,
    ask,
    connects,
    person,
    seen,
    on,
    settings,
    office: places.office,
  }
}

test('a switch lends a server of one’s own apps and screen; its own page can press it only with the person’s yes', async (t) => {
  const { ask, on, office, places, person, seen, clock, connects, asked, settings } = await open(t)
  const off = { name: 'Office', lendable: true, on: false, connected: false, paused: false }
  assert.deepEqual(await ask('ours', 'lend:state', 'office'), off)
  await assert.rejects(ask('frame', 'lend:set', 'office', true), /only available in the main desktop window/)
  assert.equal(Object(await ask('ours', 'lend:set', 'office', true)).on, true)
  await clock.pass(SECOND)
  const [{ computer, terminal, folders, internet, mcpServers }] = connects()
  assert.deepEqual([computer, terminal, folders, internet, mcpServers], [true, false, [], undefined, undefined])
  assert.deepEqual(await ask('ours', 'lend:state', 'office'), {
    ...off,
    ...{ on: true, connected: true, screen: 'permissions' },
  })
  await ask('ours', 'lend:set', 'office', false)
  assert.equal(asked('office').at(-1), 'disconnect')

  // The page names another place, and asks again and again.
  on.screen = office
  const calls = Array.from({ length: 5 }, () => ask('its', 'lend:set', 'cloud', true))
  await clock.pass(SECOND)
  assert.equal(seen.boxes.length, 1)
  const { message, detail, preferred } = await person.answer('Not now')
  assert.deepEqual([message, preferred], ['Let Office use this computer?', 1])
  assert.match(detail ?? '', new RegExp(`^${office.origin}\n`))
  assert.deepEqual(await Promise.all(calls), Array(5).fill(off))
  assert.deepEqual([await ask('its', 'lend:choose'), settings], [false, []])
  const allowed = ask('its', 'lend:set', null, true)
  await person.answer('Allow')
  assert.equal(Object(await allowed).on, true)
  await ask('its', 'lend:choose')
  await ask('its', 'lend:allow-screen')
  assert.deepEqual(settings, ['office', 'system'])
  assert.equal(asked('office').filter((route) => route === 'disconnect').length, 1, 'of what had ended already')

  // Neither a Cloud's nor a team's page changes anything.
  for (const [place, why] of [
    [places.studio, 'cloud'],
    [places.acme, 'team'],
  ] as const) {
    on.screen = place
    const refused = { name: place.name, lendable: false, why }
    assert.deepEqual([await ask('its', 'lend:state'), await ask('its', 'lend:set', null, false)], [refused, refused])
    await assert.rejects(ask('its', 'lend:set', null, true), /^Error: Only your own server can use this computer/)
    assert.deepEqual([seen.boxes.length, asked(place.id as 'studio')], [0, []])
  }
})

test('Settings choose what a server gets, and whoever else signs in there ends it within minutes', async (t) => {
  const { ask, person, clock, home, tell, invite, sharing, office, file, servers, on } = await open(t)
  assert.deepEqual(await ask('ours', 'sharing:servers'), [
    { id: 'office', enabled: false, connected: false, paused: false },
  ])
  const folders = [{ id: crypto.randomUUID(), path: join(home, 'notes'), write: false }]
  const saved = ask('ours', 'sharing:save', 'office', { folders, terminal: true })
  assert.match((await person.answer('Allow access')).detail ?? '', /UNRESTRICTED/)
  assert.equal(Object(await saved).own, true)
  await clock.pass(SECOND)
  assert.equal(await tell('office', 'read plan.md'), 'Water the plants')
  assert.equal(await tell('office', 'run echo yes'), 'yes\n')
  assert.equal(await sharing.ownOffer(office), null)

  await invite('office')
  await clock.pass(6 * MINUTE)
  sharing.pause()
  await sharing.resume()
  const { enabled, problem } = sharing.state('office')
  assert.deepEqual([enabled, problem, await sharing.ownOffer(office)], [false, 'not-own', false])
  await assert.rejects(sharing.lendOwn(office, { computer: true }), /Only your own server/)
  assert.equal(Object(file().records.office).stopped.reason, 'not-own')
  on.screen = office
  await servers.offer(office)
  assert.equal(sharing.state('office').enabled, false)
})

test('what the person chose for a server outlasts a second click, a full disk and a drive that is away', async (t) => {
  const { ask, on, office, person, seen, clock, home, sharing, path, asked, running } = await open(t)
  const folders = [{ id: crypto.randomUUID(), path: join(home, 'notes'), write: false }]
  async function save(input: object) {
    const saved = ask('ours', 'sharing:save', 'office', input)
    // Nobody looks at it before it has failed.
    Promise.resolve(saved).catch(() => {})
    await person.answer('Allow access')
    return saved
  }
  await save({ folders, terminal: true })
  await clock.pass(SECOND)
  const chosen = () => {
    const { folders, terminal, computer, connected } = sharing.state('office')
    return [folders.length, terminal, computer, connected]
  }
  on.screen = office
  await ask('its', 'lend:set', null, true)
  await ask('ours', 'lend:set', 'office', true)
  assert.deepEqual([chosen(), seen.boxes.length], [[1, true, false, true], 0])

  rmSync(path)
  mkdirSync(join(path, 'full'), { recursive: true })
  await assert.rejects(save({ folders, computer: true }))
  await clock.pass(SECOND)
  assert.deepEqual([chosen(), asked('office').includes('disconnect')], [[1, true, false, true], false])
  rmSync(path, { recursive: true })
  running.office.wish({ wishes: [{ at: 'GET /api/auth/session', times: 1, fate: 'lost' }] })
  await assert.rejects(save({ folders, computer: true }), /This server doesn’t answer/)

  renameSync(join(home, 'notes'), join(home, 'away'))
  await save({ folders, computer: true })
  await clock.pass(SECOND)
  assert.deepEqual(chosen(), [1, false, true, true])
  for (const more of [{ write: true }, { id: crypto.randomUUID() }])
    await assert.rejects(ask('ours', 'sharing:save', 'office', { folders: [{ ...folders[0], ...more }] }), /ENOENT/)
  await assert.rejects(ask('ours', 'sharing:save', 'office', {}), /at least one/)
})

test('a server that doesn’t answer keeps no other out of Settings, where the person can stop it', async (t) => {
  const { ask, clock, office, facts, world, window } = await open(t)
  const garage = await world.server({ name: 'Garage' })
  await window.signIn(garage)
  facts.places = [{ ...office, id: 'garage', name: 'Garage', origin: garage.origin }, office]
  await ask('ours', 'lend:set', 'office', true)
  garage.wish({ wishes: [{ at: 'GET /api/auth/session', fate: 'never' }] })
  const listed = ask('ours', 'sharing:servers')
  await clock.pass(4 * SECOND)
  const [first] = (await Promise.race([listed, clock.pass(0)])) as { id: string }[]
  assert.equal(first?.id, 'office')
  const refused = assert.rejects(ask('ours', 'sharing:allow', 'garage') as Promise<unknown>, /doesn't say now/)
  await clock.pass(MINUTE)
  await refused
})

test('a server that the person adds is lent to if they wished for that, by its whole address, and only then', async (t) => {
  const { ask, clock, office, on, servers, sharing, window, seen, running } = await open(t)
  const { hostname: host } = new URL(office.origin)
  on.screen = office
  const offered = async () => {
    await servers.offer(office)
    return sharing.state('office').enabled
  }
  assert.equal(await offered(), false)
  await assert.rejects(ask('its', 'lend:wish', host, true), /main desktop window/)
  assert.equal(await ask('ours', 'lend:wish', 'https://', true), false)
  // Switched off again, or typed on: the last word counts.
  for (const last of [
    [host, false],
    [host.slice(0, -1), true],
  ] as const) {
    await ask('ours', 'lend:wish', host, true)
    await ask('ours', 'lend:wish', ...last)
    assert.equal(await offered(), false)
  }
  await ask('ours', 'lend:wish', host, true)
  await clock.pass(11 * MINUTE)
  assert.equal(await offered(), false)
  await ask('ours', 'lend:wish', host, true)
  assert.equal(await offered(), true)

  // A stop is an answer, until this app is paired there anew.
  sharing.revoke(office)
  await ask('ours', 'lend:wish', host, true)
  assert.equal(await offered(), false)
  await window.signIn(running.office)
  assert.deepEqual([await offered(), seen.boxes.length], [true, 0])

  // So is a no to one pairing.
  sharing.revoke(office)
  await window.signIn(running.office)
  const found = await sharing.ownOffer(office)
  assert.ok(found)
  sharing.decline(office, found, { own: true })
  assert.deepEqual([await sharing.ownOffer(office), sharing.state('office').enabled], [null, false])

  // Its pairing page signs the person in and goes on, while the app still asks who they are there.
  await window.signIn(running.office)
  await ask('ours', 'lend:wish', host, true)
  const wishes = [{ at: 'GET /api/auth/session', times: 1, answer: { status: 401, body: {} } }]
  running.office.wish({ wishes })
  await Promise.all([servers.offer(office), servers.offer(office)])
  assert.equal(sharing.state('office').enabled, true)
})

test('a server that others sign in to is asked about once for each pairing, and only where that is allowed', async (t) => {
  const { ask, facts, invite, running, office, on, servers, person, seen, settings } = await open(t)
  await invite('office')
  const body = { environmentId: running.office.identity(), capabilities: { sharedComputers: true } }
  running.office.wish({ wishes: [{ at: 'GET /.well-known', answer: { status: 200, body } }] })
  on.screen = office
  await servers.offer(office)
  assert.deepEqual(await ask('its', 'lend:state'), { name: 'Office', lendable: false, why: 'shared' })
  await assert.rejects(ask('ours', 'sharing:state', 'office'), /turned off on this server/)
  assert.equal(seen.boxes.length, 0)

  facts.othersAllowed = true
  assert.deepEqual(await ask('its', 'lend:state'), { name: 'Office', lendable: false, why: 'settings' })
  const offered = servers.offer(office)
  assert.match((await person.answer('Choose…')).detail ?? '', new RegExp(`^${office.origin}\n`))
  await offered
  await servers.offer(office)
  assert.deepEqual([settings, seen.boxes.length], [['office'], 0])
  const saved = ask('ours', 'sharing:save', 'office', { computer: true })
  await person.answer('Allow access')
  const { enabled, own } = Object(await saved)
  assert.deepEqual([enabled, own], [true, undefined])
})

test('My Cloud gets the person’s own browser and commands only after their yes, and loses them by the switch', async (t) => {
  const { ask, person, clock, facts, sharing, file, seen } = await open(t)
  assert.equal(await ask('ours', 'sharing:browsing'), null)
  facts.status = 'connected'
  sharing.pause()
  sharing.cloudChanged()
  await clock.pass(SECOND)
  assert.equal(Object(await ask('ours', 'sharing:browsing')).paused, true)
  await sharing.resume()
  await clock.pass(SECOND)
  const lent = Object(await ask('ours', 'sharing:browsing'))
  const [home, ...others] = lent.folders
  assert.deepEqual([home.write, home.home, others], [true, true, []])
  const { folders: _, ...switches } = lent
  const browsing = { internet: true, ownBrowsers: true, chrome: false }
  assert.deepEqual(switches, { commands: true, screen: false, ...browsing, paused: false })

  const { id } = Object(file().records.cloud)
  for (const [answer, chrome] of [
    ['Cancel', false],
    ['Let it use Chrome', true],
  ] as const) {
    const asked = ask('ours', 'sharing:lend-chrome', true)
    assert.match((await person.answer(answer)).detail ?? '', /signed in.*read all of your files/)
    assert.deepEqual(await asked, { ...lent, chrome })
  }
  const now = Object(file().records.cloud)
  assert.deepEqual([now.chrome, now.folders.length, now.id === id], [true, 1, false])
  sharing.cloudChanged()
  await clock.pass(SECOND)
  assert.deepEqual(await ask('ours', 'sharing:lend-chrome', false), lent)
  assert.equal(seen.boxes.length, 0)

  // Commands are taken back at once, and lent again after a yes.
  const off = { ...lent, commands: false }
  assert.deepEqual(await ask('ours', 'sharing:lend-commands', false), off)
  for (const [answer, now] of [
    ['Cancel', off],
    ['Let them run commands', lent],
  ] as const) {
    const asked = ask('ours', 'sharing:lend-commands', true)
    await person.answer(answer)
    assert.deepEqual(await asked, now)
  }
  // Also during a pause, the switch stays where the person put it.
  sharing.pause()
  assert.deepEqual(await ask('ours', 'sharing:lend-commands', false), { ...off, paused: true })
})
