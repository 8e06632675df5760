import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, test } from 'node:test'
import { settle } from '../../../test/support/made-up-clock.ts'
import { cleanWorkspaceDir, profileAt, profileDir } from './folders.ts'
import { createMadeUpComputer } from './made-up-computer.ts'

let it: ReturnType<typeof createMadeUpComputer>
const inData = (name: string, text: string) => writeFileSync(join(it.dataDir, name), text)
const inHome = (path: string) => join(it.home, path)
const pending = () => Promise.withResolvers<undefined>()

beforeEach(() => {
  it = createMadeUpComputer()
})

test('no folder of a workspace ever lies in the data folder, however that is written', () => {
  for (const dataDir of ['/home/a/.marlzelk', '/home/a/.marlzelk/', '/home/a/.marlzelk/.', '/home/a/b/../.marlzelk']) {
    assert.equal(cleanWorkspaceDir(dataDir), '/home/a/.marlzelk-clean')
    assert.equal(profileDir(dataDir, 'play'), '/home/a/.marlzelk-profiles/play')
    assert.equal(profileAt(dataDir, '/home/a/.marlzelk-profiles/play/'), 'play')
  }
  for (const dir of ['/home/a/.marlzelk-profiles', '/home/a/.marlzelk-profiles/Work', '/home/a/.marlzelk', undefined])
    assert.equal(profileAt('/home/a/.marlzelk', dir), undefined)
})

test('a new workspace takes over the language alone, and what is changed there stays', async () => {
  const { clean, swaps, lines } = it
  inData('config.json', '\uFEFF{"language":"de","providers":{"key":"secret"}}')
  assert.equal(await clean.enter(), true)
  const config = inHome('data-clean/config.json')
  const { onboarding, ...others } = JSON.parse(readFileSync(config, 'utf8'))
  assert.deepEqual(others, { language: 'de' })
  assert.match(onboarding.completedAt, /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/)
  assert.deepEqual([onboarding.version, onboarding.hintsSeen], [1, ['met-chief-v1', 'wyndle-move-2026-11']])
  assert.equal(statSync(config).mode & 0o777, 0o600)
  assert.deepEqual([clean.active(), clean.stranded(), clean.profile(), clean.ownCopy()], [true, true, undefined, false])

  writeFileSync(config, '{"mine":1}')
  for (const step of [clean.enter, clean.leave, clean.leave, clean.enter]) assert.equal(await step(), true)
  assert.equal(readFileSync(config, 'utf8'), '{"mine":1}')
  assert.deepEqual([swaps, lines], [['data-clean behind', 'data', 'data-clean behind'], []])
})

test('a set-up that broke off leaves no empty settings behind', async () => {
  mkdirSync(inHome('data-profiles/default'), { recursive: true })
  writeFileSync(inHome('data-profiles/default/config.json.first.tmp'), '{"onboard')
  assert.equal(await it.clean.open(), true)
  assert.deepEqual(readdirSync(inHome('data-profiles/default')), ['config.json'])
  assert.ok(JSON.parse(readFileSync(inHome('data-profiles/default/config.json'), 'utf8')).onboarding)
})

test('in the background only a workspace with a folder starts, and a named folder is no frozen copy', async () => {
  const { clean, swaps, facts } = it
  assert.equal(await clean.open('default', { background: true }), false)
  assert.equal(existsSync(inHome('data-profiles')), false)
  mkdirSync(inHome('data-profiles/default'), { recursive: true })
  assert.equal(await clean.open('default', { background: true }), true)
  assert.equal(await clean.open(), true)
  assert.deepEqual([clean.profile(), clean.stranded(), clean.ownCopy()], ['default', false, false])
  assert.equal(await clean.leave({ from: 'work' }), true)
  assert.equal(await clean.leave({ background: true }), true)
  assert.deepEqual(swaps, ['data-profiles/default behind', 'data behind'])

  for (const running of [inHome('data-work'), undefined]) {
    facts.running = running
    assert.deepEqual([await clean.enter(), await clean.leave(), clean.ownCopy()], [true, true, false])
  }
  assert.deepEqual([swaps.length, existsSync(inHome('data-clean'))], [2, false])
  facts.running = `${it.dataDir}/../data/`
  assert.equal(clean.ownCopy(), true)
})

test('swaps come one after the other, in the order asked', async () => {
  const { clean, swaps, facts } = it
  const first = pending()
  facts.answers = [first.promise]
  const all = [clean.enter(), clean.leave(), clean.enter()]
  const settled = clean.settled().then(() => swaps.length)
  await settle()
  assert.deepEqual([swaps, clean.ownCopy()], [['data-clean behind'], false])
  first.resolve(undefined)
  assert.deepEqual(await Promise.all(all), [true, true, true])
  assert.deepEqual(
    [swaps, await settled, clean.active()],
    [['data-clean behind', 'data', 'data-clean behind'], 3, true],
  )
})

test('each refusal says why, and stops no server', async () => {
  const { clean, swaps, facts, lines } = it
  const held = "not opened (this computer's own copy is held: its freeze is being lifted, or it is being forgotten)"
  for (const id of ['../data', '', 'Work', 'a/b', `.\n${'x'.repeat(200)}`]) assert.equal(await clean.open(id), false)
  assert.deepEqual(lines.splice(0, 2), [
    'profile "../data": not opened (not a profile\'s name)',
    'profile "": not opened (not a profile\'s name)',
  ])
  assert.ok(lines.splice(0).every((line) => line.length < 130 && !line.includes('\n')))

  await clean.holding(async () => assert.deepEqual([await clean.open('work'), await clean.enter()], [false, false]))
  facts.allowed = false
  assert.deepEqual([await clean.open('work'), await clean.enter()], [false, false])
  facts.allowed = true
  for (const path of ['data-profiles', 'data-clean']) writeFileSync(inHome(path), '')
  assert.deepEqual([await clean.open('work'), await clean.enter()], [false, false])
  assert.deepEqual(lines.slice(0, 4), [
    `profile work: ${held}`,
    `clean workspace: ${held}`,
    "profile work: not opened (this app can't sign in here)",
    "clean workspace: not opened (this app can't sign in here)",
  ])
  assert.match(
    lines.slice(4).join('|'),
    /^profile work: could not set it up \(.*\|clean workspace: could not set it up/,
  )
  assert.deepEqual(swaps, [])
})

test('a busy switch is asked again, any other failure is not', async () => {
  const { clean, clock, swaps, facts, lines } = it
  const busy = { ok: false, error: 'busy' }
  const cases = [
    { answers: [busy, busy], waited: [500, 1000], opens: true, ends: '' },
    { answers: Array(5).fill(busy), waited: [500, 1000, 2000, 4000], opens: false, ends: '(busy)' },
    { answers: [{ ok: false, error: 'switch-failed' }], waited: [], opens: false, ends: '(switch-failed)' },
    { answers: [new Error('no server child')], waited: [], opens: false, ends: '(no server child)' },
  ]
  for (const { answers, waited, opens, ends } of cases) {
    facts.running = it.dataDir
    facts.answers = [...answers]
    const opening = clean.open('work')
    await settle()
    for (const ms of waited) {
      assert.deepEqual(clock.waits(), [ms])
      await clock.pass(ms)
    }
    assert.equal(await opening, opens)
    assert.equal(swaps.splice(0).length, waited.length + 1)
    assert.deepEqual(lines.splice(0), ends ? [`clean workspace: could not start on data-profiles/work ${ends}`] : [])
    assert.equal(clean.ownCopy(), !opens)
  }
})

test('a place chosen meanwhile keeps a swap from moving the window there', async () => {
  const { clean, clock, swaps, facts, lines } = it
  const busy = { ok: false, error: 'busy' }
  for (const windowStays of [false, true]) {
    facts.answers = [busy]
    const opening = clean.open('work', { windowStays })
    await settle()
    facts.clicks += 1
    await clock.pass(500)
    assert.equal(await opening, false)
    assert.match(lines.splice(0).join(), /\(busy, and another place was asked for meanwhile\)$/)
  }

  const first = pending()
  facts.answers = [first.promise]
  const queued = [clean.open('work'), clean.open('personal')]
  await settle()
  facts.clicks += 1
  first.resolve(undefined)
  assert.deepEqual(await Promise.all(queued), [true, false])
  assert.deepEqual(swaps.splice(0), ['data-profiles/work', 'data-profiles/work behind', 'data-profiles/work'])

  facts.answers = [busy]
  const behind = clean.leave({ background: true })
  await settle()
  facts.clicks += 1
  await clock.pass(500)
  assert.equal(await behind, true)
  assert.deepEqual(swaps, ['data behind', 'data behind'])

  // The way back waits for another switch, which then leads to a folder of the person's choice.
  facts.running = inHome('data-clean')
  facts.answers = [busy]
  const back = clean.leave()
  await settle()
  facts.running = inHome('elsewhere')
  await clock.pass(500)
  assert.deepEqual([await back, swaps.length], [true, 3])
})

test('work that needs this computer’s own copy gets it back first, and keeps it to the end', async () => {
  const { clean, clock, facts, swaps } = it
  await clean.enter()
  const [first, second] = [pending(), pending()]
  const holding = clean.holding(async () => {
    assert.equal(facts.running, it.dataDir)
    await first.promise
    throw new Error('the server said no')
  })
  const other = clean.holding(() => second.promise)
  const waiting = clean.unheld()
  const impatient = clean.unheld(100)
  await clock.pass(100)
  assert.deepEqual([await impatient, await clean.enter()], [false, false])
  first.resolve(undefined)
  await assert.rejects(holding, /said no/)
  assert.equal(await Promise.race([waiting, settle().then(() => 'waits')]), 'waits')
  second.resolve(undefined)
  await other
  assert.deepEqual([await waiting, await clean.unheld(), await clean.enter()], [true, true, true])

  facts.answers = [{ ok: false, error: 'switch-failed' }]
  await assert.rejects(clean.holding(assert.fail), /could not go back/)
  assert.deepEqual(swaps, ['data-clean behind', 'data', 'data-clean behind', 'data'])
})

test('a workspace that is being removed doesn’t open, and removing waits for a server on its way', async () => {
  const { clean, facts, swaps } = it
  const start = pending()
  facts.answers = [start.promise]
  const opening = clean.open('work')
  await settle()
  const removed = clean.removing('work', async () => [clean.profile(), await clean.open('work')])
  await settle()
  start.resolve(undefined)
  assert.deepEqual([await opening, await removed], [true, ['work', false]])

  const otherSwitch = pending()
  Object.assign(facts, { running: inHome('named'), otherSwitch: otherSwitch.promise })
  const alsoRemoved = clean.removing('work', async () => clean.profile())
  await settle()
  facts.running = inHome('data-profiles/work')
  otherSwitch.resolve(undefined)
  assert.equal(await alsoRemoved, 'work')
  assert.equal(await clean.leaveClean(), true)
  assert.equal(clean.profile(), 'work', 'no clean workspace')
  await clean.leave()
  assert.deepEqual([await clean.open('work'), swaps.length], [true, 3])
})

test('a move’s requests reach the server on this computer’s own folder alone', async () => {
  const { clean, facts } = it
  inData('environment-id', 'env-1\n')
  const asked: string[] = []
  const ask = clean.realCopy(async (route) => {
    asked.push(route)
    return new Response('the server')
  })
  const json = async (route: string, method?: string) => (await ask(route, method ? { method } : undefined)).json()
  assert.equal(await (await ask('/api/bots?messages=0')).text(), 'the server')

  for (const running of [inHome('data-clean'), inHome('data-profiles/work'), inHome('named')]) {
    facts.running = running
    assert.deepEqual(await json('/api/move/freeze'), { frozen: false })
    assert.deepEqual(await json('/.well-known/marlzelk/environment', 'get'), { environmentId: 'env-1' })
    for (const [route, method] of [
      ['/api/bots?messages=0', 'GET'],
      ['/api/move/freeze?x', 'GET'],
      ['/api/move/freeze', 'DELETE'],
      ['/api/move/forget', 'POST'],
    ] as const)
      await assert.rejects(ask(route, { method }), { code: 'clean-workspace', message: /Another workspace/ })
  }
  assert.deepEqual(asked, ['/api/bots?messages=0'])
})

test('only a marker that isn’t there means that nothing is frozen', () => {
  assert.deepEqual(it.clean.marker(), { frozen: false })
  const cases: [string, object][] = [
    ['{"v":1,"at":1,"cloud":"https://c.example","place":"Garage"}', { cloud: 'https://c.example', place: 'Garage' }],
    ['\uFEFF{"cloud":"https://c.example","place":7}', { cloud: 'https://c.example' }],
    ['not json', {}],
  ]
  for (const [text, more] of cases) {
    inData('moved.json', text)
    assert.deepEqual(it.clean.marker(), { frozen: true, ...more })
  }
  const unreadable = createMadeUpComputer()
  mkdirSync(join(unreadable.dataDir, 'moved.json'))
  assert.deepEqual(unreadable.clean.marker(), { frozen: true })
})
