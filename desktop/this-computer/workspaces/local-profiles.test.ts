import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readdirSync, renameSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { beforeEach, test } from 'node:test'
import { settle } from '../../../test/support/made-up-clock.ts'
import { acquireDataDirLease } from '../lease/data-dir-lease.ts'
import { profileDir } from './folders.ts'
import { createLocalProfiles, type Home } from './local-profiles.ts'
import { createMadeUpComputer } from './made-up-computer.ts'
import { createProfileRegistry } from './profile-registry.ts'
import { switcherWorkspaces } from './switcher-workspaces.ts'

/** A computer with the workspaces "work" and "personal" beside its own, where `did` tells all that moved, in order. */
function start(home: Home) {
  const computer = createMadeUpComputer()
  const { clean, clock, swaps: did, log } = computer
  const dataDir = () => computer.dataDir
  const registry = createProfileRegistry({ dataDir })
  for (const name of ['Work', 'Personal']) registry.create({ name })
  const facts = Object.assign(computer.facts, {
    home,
    /** The page on screen. */
    shown: 'local',
    /** What the running server works on, ask by ask. */
    work: [] as string[],
    trashFails: false,
    serverOpens: async (): Promise<boolean | undefined> => true,
  })
  const remembered: unknown[] = []
  const show = (page: string) => {
    facts.shown = page
    did.push(`show ${page}`)
  }

  const profiles = createLocalProfiles({
    registry,
    clean,
    dataDir,
    home: () => facts.home,
    window: {
      async openProfile(id) {
        if (!(await clean.open(id))) return false
        show('local')
        return true
      },
      profile: () => (facts.shown === 'local' ? clean.profile() : null),
      leave: async () => show('screen'),
      showCloud: () => show('cloud'),
    },
    showLocal: async () => show('local'),
    async showServer() {
      const opened = await facts.serverOpens()
      if (opened) show('server')
      return opened
    },
    onLocal: () => facts.shown === 'local',
    async busy() {
      const name = facts.work.shift()
      return name === undefined ? null : { name }
    },
    async trash(dir) {
      if (facts.trashFails) throw new Error('no Trash here')
      did.push(`trash ${basename(dir)}`)
      renameSync(dir, join(computer.home, `trashed-${basename(dir)}`))
    },
    reserved: () => 'This PC',
    whileAway: () => 'While away',
    allowed: () => facts.allowed,
    remember: (place) => void remembered.push(place),
    changed() {},
    clock,
    now: () => 7,
    log,
  })
  const rows = (activeLocal = true) => profiles.places({ activeLocal })
  /** Takes what happened since the last look. */
  const seen = () => did.splice(0)
  return { ...computer, profiles, registry, facts, remembered, rows, seen }
}

let it: ReturnType<typeof start>
beforeEach(() => {
  it = start('local')
})

test('the home decides which workspaces there are', async () => {
  const { profiles, facts, rows, registry } = it
  registry.recolor('work', 'green')
  const work = { id: 'work', name: 'Work', color: 'teal', swatch: 'green' }
  const listed = () => rows().map(({ id }) => id)
  assert.deepEqual(rows()[0], work)
  assert.deepEqual([listed(), profiles.creatable()], [['work', 'personal'], true])
  for (const home of ['cloud', 'server'] as const) {
    facts.home = home
    assert.deepEqual([listed(), profiles.creatable()], [['default', 'work', 'personal'], true])
    await profiles.open('work')
    assert.deepEqual([rows()[1], rows(false)[1]], [{ ...work, active: true }, work])
  }
  facts.home = null
  assert.deepEqual(
    [listed(), profiles.creatable(), profiles.create({ name: 'Lab' })],
    [[], false, { outcome: 'failed' }],
  )
  Object.assign(facts, { home: 'cloud', allowed: false })
  assert.deepEqual([listed(), profiles.create({ name: 'Lab' })], [[], { outcome: 'failed' }])
  assert.deepEqual(await profiles.remove('work'), { outcome: 'gone' })
})

test('what people made beside their bots’ home elsewhere is still within reach once the bots are back', async () => {
  const { profiles, facts, rows, remembered, seen, dataDir } = it
  const folder = profileDir(dataDir, 'default')
  const first = () => rows(false)[0]
  mkdirSync(folder, { recursive: true })
  assert.equal(first()?.id, 'work')
  writeFileSync(join(folder, 'bots.json'), '[{"id":"ada"}]')
  assert.deepEqual([first()?.id, first()?.name, profiles.name('default')], ['default', 'While away', 'While away'])
  facts.home = 'cloud'
  assert.deepEqual([first()?.name, profiles.name('default')], [null, null])

  facts.home = 'local'
  assert.equal(await profiles.open('default'), true)
  // Its last bot goes while it is on screen.
  writeFileSync(join(folder, 'bots.json'), '[]')
  assert.deepEqual([rows()[0]?.active, profiles.rename('default', 'Attic')], [true, { outcome: 'saved' }])
  assert.deepEqual([profiles.name('default'), remembered], ['Attic', [{ profile: 'default' }]])
  assert.deepEqual(await profiles.remove('default'), { outcome: 'removed' })
  assert.deepEqual([seen(), first()?.id], [['data-profiles/default', 'data', 'trash default'], 'work'])
  // Once they leave again, this computer has a clean one as before.
  facts.home = 'cloud'
  assert.deepEqual([profiles.standIn(), first()?.name], ['default', null])
})

test('workspaces are made, named and coloured, those that are listed', () => {
  const { profiles } = it
  assert.deepEqual(profiles.create({ name: 'Lab', color: 'amber' }), { outcome: 'made', id: 'lab' })
  assert.deepEqual(profiles.create({ name: 'this pc' }), { outcome: 'taken' })
  assert.deepEqual(profiles.rename('work', 'Office'), { outcome: 'saved' })
  assert.deepEqual(profiles.rename('work', 'LAB'), { outcome: 'taken' })
  assert.deepEqual(profiles.recolor('work', 'amber'), { outcome: 'saved' })
  assert.deepEqual(profiles.rename('default', 'Home'), { outcome: 'gone' })
  assert.deepEqual([profiles.name('work'), profiles.name('x')], ['Office', null])
})

test('a workspace opens as the home asks for it, and the next launch opens it again', async () => {
  const { profiles, facts, remembered, seen } = it
  assert.equal(await profiles.open('work'), true)
  facts.shown = 'elsewhere'
  assert.equal(await profiles.open('work'), true)
  assert.deepEqual(seen(), ['data-profiles/work', 'show local'])
  assert.equal(await profiles.computer(), true)
  assert.equal(await profiles.computer(), true)
  assert.deepEqual(seen(), ['data', 'show local'])

  facts.home = 'server'
  assert.equal(await profiles.open('default'), true)
  facts.home = 'cloud'
  assert.equal(await profiles.open('personal'), true)
  assert.deepEqual(seen(), ['data-profiles/default', 'show local', 'data-profiles/personal', 'show local'])
  const places = ['work', 'work', null, null, 'default', 'personal']
  assert.deepEqual(
    remembered,
    places.map((profile) => profile && { profile }),
  )
})

test('what can’t open says why', async () => {
  const { profiles, facts, lines, remembered, seen } = it
  const tries: [string, Partial<typeof facts>, string][] = [
    ['gone', {}, '"gone" not opened (no such workspace)'],
    ['default', {}, '"default" not opened (not offered while home is local)'],
    [
      'default',
      { home: null },
      '"default" not opened (not offered while home is a move under way, or a frozen copy with no home)',
    ],
    ['work', { allowed: false }, '"work" not opened (this app can\'t sign in here)'],
  ]
  for (const [id, change, line] of tries) {
    Object.assign(facts, { home: 'local', allowed: true }, change)
    assert.equal(await profiles.open(id), false)
    assert.equal(lines.pop(), `local profiles: ${line}`)
  }
  Object.assign(facts, { home: 'cloud', allowed: true, answers: [{ ok: false, error: 'switch-failed' }] })
  assert.equal(await profiles.open('work'), false)
  assert.equal(lines.pop(), 'local profiles: work did not open (home: cloud)')
  assert.deepEqual([remembered, seen()], [[], ['data-profiles/work']])
})

test('a switch waits for the running server’s work, however long; a second click doesn’t', async () => {
  const { profiles, facts, rows, clock, lines, seen } = it
  facts.work = Array(600).fill('Scout')
  let opening = profiles.open('work')
  await clock.pass(599_000)
  assert.deepEqual([rows()[0]?.settling, seen()], ['Scout', []])
  await clock.pass(1_000)
  assert.deepEqual([await opening, rows()[0]?.settling, lines], [true, undefined, []])

  facts.work = Array(9).fill('Juno')
  opening = profiles.computer()
  await clock.pass(2_000)
  assert.deepEqual(profiles.settling(), { id: null, name: 'Juno' })
  assert.deepEqual([await profiles.computer(), profiles.settling()], [true, undefined])
  await clock.pass(1_000)
  assert.equal(await opening, undefined)
  assert.deepEqual(lines, ['local profiles: this computer opens though Juno still works'])
  assert.deepEqual(seen(), ['data-profiles/work', 'data'])
})

test('with another home only this computer’s own copy has no work to wait for', async () => {
  const { profiles, facts, clock, seen } = it
  facts.home = 'cloud'
  facts.work = ['Frozen']
  assert.equal(await profiles.open('work'), true)
  facts.running = join(it.home, 'named')
  const opening = profiles.open('personal')
  await settle()
  assert.equal(profiles.settling()?.name, 'Frozen')
  await clock.pass(1_000)
  assert.deepEqual([await opening, seen().includes('data-profiles/personal')], [true, true])
})

test('whoever leaves a switch that waits is left alone by it', async () => {
  const { profiles, facts, clock, lines, remembered, seen } = it
  let isStale = false
  const chooseInMenu = () => {
    isStale = true
  }
  const leaving: [string, () => unknown, boolean | undefined][] = [
    ['another place on the rail', profiles.cancel, undefined],
    ['another place in a menu', chooseInMenu, undefined],
    ['a removal', () => profiles.remove('personal'), undefined],
    ['a move that begins', () => Object.assign(facts, { home: null }), false],
  ]
  for (const [name, leave, answer] of leaving) {
    isStale = false
    facts.work = ['Scout', 'Scout']
    const opening = profiles.open('work', () => isStale)
    await settle()
    assert.equal(profiles.settling()?.id, 'work')
    await leave()
    await clock.pass(2_000)
    assert.deepEqual([await opening, profiles.settling(), seen()], [answer, undefined, []], name)
  }
  assert.deepEqual([remembered, lines.length], [[], 1])
})

test('the copy that moved bots left runs again behind their home, once nothing that runs has work left', async () => {
  const cases: [Home, string, string[], folder?: string][] = [
    ['cloud', 'local', ['show screen', 'data behind', 'show cloud']],
    ['cloud', 'local', ['show screen', 'data behind', 'show cloud'], 'saved'],
    ['cloud', 'team', ['data behind']],
    ['cloud', 'team', ['data behind'], 'saved'],
    ['server', 'local', ['show server', 'data behind']],
    ['server', 'team', ['data behind']],
  ]
  for (const [home, shown, road, folder] of cases) {
    const { home: disk, profiles, facts, clock, remembered, seen } = start(home)
    await profiles.open('work')
    seen()
    if (folder) facts.running = join(disk, folder)
    Object.assign(facts, { shown, work: ['Scout', 'Scout'] })
    const overtaken = profiles.toCopy()
    await settle()
    profiles.cancel()
    await clock.pass(1_000)
    assert.deepEqual([await overtaken, seen()], [undefined, []])
    const going = profiles.toCopy()
    await clock.pass(1_000)
    assert.deepEqual([await going, await profiles.toCopy(), seen()], [true, true, road], `${home} ${shown} ${folder}`)
    assert.deepEqual([remembered, profiles.settling()], [[{ profile: 'work' }], undefined])
  }
})

test('of several workspaces the one clicked last opens, and alone is remembered', async () => {
  const { profiles, facts, clock, remembered, seen } = it
  facts.work = ['Scout']
  const first = profiles.open('work')
  await settle()
  const second = profiles.open('personal')
  await clock.pass(1_000)
  assert.deepEqual([await first, await second, seen()], [undefined, true, ['data-profiles/personal']])

  facts.home = 'server'
  const start = Promise.withResolvers<undefined>()
  facts.answers = [start.promise]
  const overtaken = profiles.open('work')
  await settle()
  profiles.cancel()
  start.resolve(undefined)
  assert.deepEqual([await overtaken, seen()], [undefined, ['data-profiles/work']])
  assert.deepEqual(remembered, [{ profile: 'personal' }])
})

test('a click waits while this computer’s own copy is held, but not for ever', async () => {
  const { profiles, clean, clock, lines, seen } = it
  const held = Promise.withResolvers<void>()
  const holding = clean.holding(() => held.promise)
  const late = profiles.open('work')
  await clock.pass(15_000)
  assert.equal(await late, false)
  assert.match(
    lines.join('|'),
    /^local profiles: "work" asked for while [^|]*still held\|profile work: [^|]*\|[^|]*did not open/,
  )
  const patient = profiles.open('work')
  await settle()
  assert.deepEqual(seen(), [])
  held.resolve()
  await holding
  assert.equal(await patient, true)
})

test('a removed workspace goes to the Trash once the window and the server have left it', async () => {
  const roads: [Home, string[]][] = [
    ['cloud', ['show screen', 'data behind', 'show cloud', 'trash work']],
    ['server', ['show server', 'data behind', 'trash work']],
    ['local', ['data', 'trash work']],
  ]
  for (const [home, road] of roads) {
    const { profiles, seen, rows } = start(home)
    await profiles.open('work')
    seen()
    assert.deepEqual(await profiles.remove('work'), { outcome: 'removed' })
    assert.deepEqual([seen(), rows().some(({ id }) => id === 'work')], [road, false])
    assert.deepEqual(await profiles.remove('work'), { outcome: 'gone' })
    assert.deepEqual([await profiles.remove('personal'), seen()], [{ outcome: 'removed' }, []])
  }
})

test('something stands for this computer beside a home elsewhere, whatever went to the Trash', async () => {
  const { profiles, rows } = start('cloud')
  const seen = [profiles.standIn()]
  for (const id of ['default', 'work', 'personal']) {
    await profiles.remove(id)
    seen.push(profiles.standIn())
  }
  assert.deepEqual([seen, rows().map(({ name }) => name)], [['default', 'work', 'personal', 'this-pc'], ['This PC']])
})

test('a removal takes the window home only from the workspace itself, and over no newer click', async () => {
  const cases: { home: Home; shown: string; clicks: boolean; road: string[] }[] = [
    { home: 'cloud', shown: 'local', clicks: true, road: ['show screen', 'data behind', 'trash work'] },
    { home: 'cloud', shown: 'elsewhere', clicks: false, road: ['data behind', 'trash work'] },
    { home: 'local', shown: 'elsewhere', clicks: false, road: ['data behind', 'trash work', 'show local'] },
    { home: 'local', shown: 'elsewhere', clicks: true, road: ['data behind', 'trash work'] },
  ]
  for (const { home, shown, clicks, road } of cases) {
    const { profiles, facts, seen } = start(home)
    await profiles.open('work')
    seen()
    const leaving = Promise.withResolvers<undefined>()
    Object.assign(facts, { shown, answers: [leaving.promise] })
    const removing = profiles.remove('work')
    await settle()
    if (clicks) profiles.cancel()
    leaving.resolve(undefined)
    assert.deepEqual([await removing, seen()], [{ outcome: 'removed' }, road])
  }
})

test('a workspace whose server or window can’t leave stays as it is', async () => {
  const { profiles, facts, lines, registry, seen } = it
  facts.home = 'server'
  await profiles.open('work')
  const refusals: [() => Promise<boolean>, string][] = [
    [async () => false, 'the window did not go back to the server that is home'],
    [() => Promise.reject(new Error('offline')), 'the server that is home did not open (offline)'],
  ]
  seen()
  for (const [serverOpens, line] of refusals) {
    facts.serverOpens = serverOpens
    assert.deepEqual([await profiles.remove('work'), seen()], [{ outcome: 'failed' }, []])
    assert.equal(lines.pop(), `local profiles: ${line}`)
  }
  Object.assign(facts, { home: 'local', answers: [{ ok: false, error: 'switch-failed' }] })
  assert.deepEqual([await profiles.remove('work'), seen()], [{ outcome: 'failed' }, ['data']])
  assert.ok(registry.get('work'))
})

test('a folder never goes to the Trash under a running server', async () => {
  const { profiles, facts, lines, clean, seen, dataDir } = it
  facts.home = 'server'
  await profiles.open('work')
  const back = Promise.withResolvers<true>()
  facts.serverOpens = () => back.promise
  const removing = profiles.remove('work')
  await settle()
  assert.equal(await profiles.open('work'), false)
  assert.match(lines.pop() ?? '', /"work" not opened \(it is being removed\)/)
  assert.equal(await profiles.open('personal'), true)
  back.resolve(true)
  assert.deepEqual(await removing, { outcome: 'removed' })
  assert.deepEqual([clean.profile(), seen().at(-1)], ['personal', 'trash work'])

  const byHand = acquireDataDirLease(profileDir(dataDir, 'default'))
  assert.deepEqual(await profiles.remove('default'), { outcome: 'failed' })
  byHand.release()
  assert.deepEqual(await profiles.remove('default'), { outcome: 'removed' })
})

test('a workspace whose server may yet come back is not put away', async () => {
  const { profiles, facts, clean, clock, seen } = it
  await profiles.open('work')
  seen()
  const { running } = facts
  const other = Promise.withResolvers<void>()
  facts.answers = [{ ok: false, error: 'busy' }]
  const removing = profiles.remove('work')
  await settle()
  // The other switch has taken its folder, where the server doesn't start.
  Object.assign(facts, { running: '/saved', otherSwitch: other.promise })
  await clock.pass(500)
  facts.running = running
  other.resolve()
  assert.deepEqual([await removing, clean.profile()], [{ outcome: 'removed' }, undefined])
  assert.deepEqual(seen(), ['data', 'data', 'trash work'])
})

test('without a Trash the folder is put aside', async () => {
  const { profiles, facts, lines, dataDir, home } = it
  facts.trashFails = true
  mkdirSync(profileDir(dataDir, 'work'), { recursive: true })
  assert.deepEqual(await profiles.remove('work'), { outcome: 'removed' })
  assert.deepEqual(lines, ['local profiles: work could not go to the Trash (no Trash here)'])
  assert.ok(readdirSync(join(home, 'data-profiles')).includes('.removed-work-7'))
  assert.equal(existsSync(profileDir(dataDir, 'work')), false)
})

test('in the menu of places a workspace left for another place is no failure', async () => {
  const { profiles, clean, registry, facts } = it
  registry.rename('work', 'Office')
  let isStale = false
  const asked: string[] = []
  const switcher = switcherWorkspaces({
    profiles,
    swapsSettled: clean.settled,
    onThisComputer: () => true,
    ask(id, open) {
      asked.push(id)
      return open(() => isStale)
    },
  })
  assert.deepEqual([await switcher.open('work'), await switcher.open('gone')], [true, false])
  assert.deepEqual(switcher.offered()[0], { id: 'work', name: 'Office', active: true })
  isStale = true
  assert.deepEqual([await switcher.open('personal'), clean.profile()], [true, 'work'])
  assert.deepEqual(asked, ['profile:work', 'profile:gone', 'profile:personal'])

  isStale = false
  const leaving = Promise.withResolvers<void>()
  facts.otherSwitch = leaving.promise
  const back = switcher.open('work')
  await settle()
  facts.running = '/saved'
  leaving.resolve()
  assert.deepEqual([await back, clean.profile()], [true, 'work'], 'the server was still there, but about to leave')
})
