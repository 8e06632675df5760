import assert from 'node:assert/strict'
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMadeUpLending, simpleJobs } from '../../test/support/made-up-lending.ts'

const SECOND = 1_000
const MINUTE = 60 * SECOND

test('once the person is signed in, their Clouds work on this computer; a pause ends that until they go on', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, places, asked, tell, summary, file } = lending
  const sharing = await lending.open()
  await clock.pass(MINUTE)
  assert.deepEqual([asked('cloud'), summary()?.clouds], [[], []])

  facts.status = 'connected'
  sharing.cloudChanged()
  await clock.pass(SECOND)
  assert.deepEqual(asked('cloud'), ['connect', 'poll'])
  assert.equal(await tell('cloud', 'read notes/plan.md'), 'Water the plants')
  assert.equal(await tell('studio', 'run echo $((40 + 2))'), '42\n')
  assert.deepEqual(asked('acme'), [])
  // The service says the same every few minutes.
  const looks = lending.looks()
  sharing.cloudChanged()
  await clock.pass(0)
  assert.equal(lending.looks(), looks)
  assert.deepEqual(summary()?.bots, [
    { name: 'Zelk', cloud: 'My Cloud' },
    { name: 'Zelk', cloud: 'Studio' },
  ])
  const { folders, chrome, id } = Object(file().records.cloud)
  assert.deepEqual([folders.length, folders[0].path, folders[0].write, chrome], [1, lending.home, true, false])

  sharing.pause()
  await clock.pass(MINUTE)
  assert.equal(asked('cloud').at(-1), 'disconnect')
  const paused = { lending: [], waiting: [], using: [], paused: true, terminal: true, terminalSwitch: true }
  assert.deepEqual(summary(), { ...paused, clouds: ['My Cloud', 'Studio'], busy: null, screen: null })
  assert.match(await tell('cloud', 'read notes/plan.md'), /can’t use your computer now/)
  sharing.close()
  const first = asked('cloud').length
  const later = await lending.open()
  await clock.pass(MINUTE)
  assert.deepEqual([later.paused(), asked('cloud').length], [true, first])

  await later.resume()
  await clock.pass(SECOND)
  assert.equal(await tell('cloud', 'read notes/plan.md'), 'Water the plants')
  assert.equal(Object(later.lentToCloud(places.cloud)).lendingId, id)
})

test('a Cloud that sleeps is left alone, whatever the person does, and has its folders again afterwards', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, places, servers, summary, file } = lending
  mkdirSync(join(lending.folder, 'stick'))
  facts.status = 'connected'
  const sharing = await lending.open()
  const folder = { id: crypto.randomUUID(), path: join(lending.folder, 'stick'), write: true }
  await sharing.saveCloud(places.cloud, { folders: [folder], chrome: true })
  await sharing.cloudChanged()
  await clock.pass(SECOND)
  const lent = () => Object(file().records.cloud).folders.map(({ path }: { path: string }) => path)
  assert.deepEqual(lent(), [lending.home, folder.path])

  // It says itself that it goes to sleep, before the service does.
  servers.cloud.power().doze()
  await clock.pass(MINUTE)
  assert.equal(sharing.cloudState(places.cloud).problem, 'asleep')
  facts.power = { cloud: 'asleep' }
  lending.gate.changed()
  sharing.cloudChanged()
  await clock.pass(5 * MINUTE)
  assert.equal(servers.cloud.power().state(), 'asleep')
  assert.deepEqual([summary()?.waiting, summary()?.problems], [[], undefined])
  const before = servers.cloud.asked().length
  sharing.pause()
  await sharing.resume()
  await sharing.lendTerminal(false)
  sharing.pause()
  await clock.pass(SECOND)
  // The drive is pulled out, and the service says nothing any more of a Cloud that nobody is signed in to.
  renameSync(folder.path, `${folder.path}-away`)
  facts.status = 'signed-out'
  lending.gate.changed()
  sharing.cloudChanged()
  await clock.pass(10 * MINUTE)
  assert.equal(servers.cloud.asked().length, before)
  assert.equal(Object(file().records.cloud).stopped.reason, 'signed-out')

  renameSync(`${folder.path}-away`, folder.path)
  await sharing.resume()
  facts.status = 'connected'
  facts.power = { cloud: 'awake' }
  lending.gate.changed()
  sharing.cloudChanged()
  await clock.pass(MINUTE)
  assert.equal(sharing.cloudState(places.cloud).connected, true)
  assert.deepEqual(lent(), [lending.home, folder.path])
  assert.equal(sharing.cloudState(places.cloud).chrome, true)
})

test('a Cloud that is slow to hear of a pause doesn’t end what the person has resumed since', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, places, window, tell } = lending
  facts.status = 'connected'
  const sharing = await lending.open({
    async fetch(url, init) {
      if (url.endsWith('/disconnect')) await new Promise<void>((done) => clock.after(3 * SECOND, done))
      return window.fetch(url, init)
    },
  })
  await clock.pass(SECOND)
  sharing.pause()
  void sharing.resume()
  await clock.pass(4 * SECOND)
  assert.equal(sharing.cloudState(places.cloud).connected, true)
  assert.equal(await tell('cloud', 'read notes/plan.md'), 'Water the plants')
})

test('where a lent folder has become a file, a Cloud still has all the others', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, places, servers, tell } = lending
  const path = join(lending.folder, 'stick')
  mkdirSync(path)
  facts.status = 'connected'
  const sharing = await lending.open()
  await sharing.saveCloud(places.cloud, { folders: [{ id: crypto.randomUUID(), path, write: true }] })
  sharing.cloudChanged()
  await clock.pass(SECOND)
  rmSync(path, { recursive: true })
  writeFileSync(path, '')
  await servers.cloud.stop()
  await servers.cloud.start()
  await clock.pass(MINUTE)
  assert.equal(sharing.cloudState(places.cloud).error, 'Choose a folder, not a file')
  // The service says the same as ever.
  sharing.cloudChanged()
  await clock.pass(SECOND)
  assert.equal(await tell('cloud', 'read notes/plan.md'), 'Water the plants')
})

test('a lent folder on a drive that is put in later is soon within reach', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, places, told } = lending
  const path = join(lending.folder, 'stick')
  mkdirSync(path)
  facts.status = 'connected'
  const first = await lending.open()
  await first.saveCloud(places.cloud, { folders: [{ id: crypto.randomUUID(), path, write: true }] })
  first.close()
  renameSync(path, `${path}-away`)
  await lending.open()
  await clock.pass(SECOND)
  const folders = () =>
    Object(told.findLast(({ name, route }) => name === 'cloud' && route === 'connect')?.body).folders
  assert.equal(folders().length, 1)
  renameSync(`${path}-away`, path)
  await clock.pass(MINUTE)
  assert.equal(folders().length, 2)
})

test('commands stay off once the person took them back, also while nobody can tell whose the Clouds are', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, places, tell, file, summary } = lending
  facts.status = 'connected'
  const first = await lending.open()
  await clock.pass(SECOND)
  assert.equal(await tell('cloud', 'run echo yes'), 'yes\n')
  facts.status = 'unavailable'
  await first.lendTerminal(false)
  first.close()
  // The grant still has them: the Cloud couldn't be verified since.
  assert.equal(Object(file().records.cloud).terminal, true)
  const second = await lending.open()
  await clock.pass(SECOND)
  assert.equal(second.cloudState(places.cloud).connected, true)
  assert.match(await tell('cloud', 'run echo yes'), /not enabled/)
  second.pause()
  assert.deepEqual([summary()?.clouds, summary()?.terminalSwitch], [['My Cloud', 'Studio'], true])
  await second.resume()
  facts.status = 'connected'
  second.cloudChanged()
  await clock.pass(SECOND)
  assert.equal(second.cloudState(places.cloud).terminal, false)
  await second.lendTerminal(true)
  await clock.pass(SECOND)
  assert.equal(await tell('cloud', 'run echo yes'), 'yes\n')
})

test('a command outlasts a tunnel, ends when its Cloud says no, and no other Cloud has its turn meanwhile', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, servers, places, tell } = lending
  facts.status = 'connected'
  const stopped: number[] = []
  const sharing = await lending.open({
    execute: (grant, operation, signal) => {
      if (operation.command !== 'sleep') return simpleJobs(grant, operation, signal)
      const begun = clock.now()
      return new Promise((done) => {
        const end = (text: string) => done({ content: [{ type: 'text', text }] })
        clock.after(MINUTE, () => end('slept'))
        signal.addEventListener('abort', () => {
          stopped.push(Math.round((clock.now() - begun) / SECOND))
          end('stopped')
        })
      })
    },
  })
  await clock.pass(SECOND)
  await tell('cloud', 'run sleep', 5 * SECOND)
  assert.equal(sharing.busy(), true)
  assert.match(await tell('studio', 'read notes/plan.md'), /busy with another server/)
  const lease = { at: `POST /api/shared-computers/${grantOf(lending, 'cloud')}/lease` }
  servers.cloud.wish({ wishes: [{ ...lease, times: 6, fate: 'lost' }] })
  await clock.pass(20 * SECOND)
  assert.deepEqual([stopped, sharing.busy()], [[], true])
  servers.cloud.wish({ wishes: [{ ...lease, answer: { status: 200, body: { active: false } } }] })
  await clock.pass(2 * SECOND)
  assert.deepEqual([stopped.length, sharing.busy()], [1, false])

  servers.cloud.wish({ wishes: [{ ...lease, nth: 2, fate: 'lost' }] })
  await tell('cloud', 'run sleep', 20 * SECOND)
  assert.deepEqual([stopped.length, sharing.busy()], [2, false], 'for ten seconds alone')
  assert.equal(sharing.cloudState(places.cloud).enabled, true)
})

const grantOf = ({ file }: Pick<Awaited<ReturnType<typeof createMadeUpLending>>, 'file'>, place: string) =>
  String(file().records[place]?.id)

test('whatever a server sends, it is answered, and lending goes on', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, servers, done, asked, tell } = lending
  facts.status = 'connected'
  await lending.open()
  await clock.pass(SECOND)
  const computer = grantOf(lending, 'cloud')
  const poll = `POST /api/shared-computers/${computer}/poll`
  const job = (operation: object, id: unknown = crypto.randomUUID()) => ({
    at: poll,
    times: 1,
    answer: {
      status: 200,
      body: { job: { id, operation: { computer_id: computer, action: 'run_command', ...operation } } },
    },
  })
  const malformed = [{ path: [] }, { shell: 'zsh' }, { arguments: [] }, { computer_id: crypto.randomUUID() }]
  servers.cloud.wish({
    wishes: malformed.map((operation, at) => ({ ...job(operation), nth: at + 1 })),
  })
  await clock.pass(40 * SECOND)
  assert.deepEqual(
    done.map(({ operation, result }) => [operation, result.isError]),
    malformed.map(() => [undefined, true]),
  )
  assert.equal(await tell('cloud', 'read notes/plan.md'), 'Water the plants')

  // Without a name, nothing can be answered. The computer introduces itself anew.
  const before = asked('cloud').length
  servers.cloud.wish({ wishes: [job({}, 'job-1')] })
  await clock.pass(40 * SECOND)
  assert.ok(asked('cloud').slice(before).includes('connect'))

  // A server that doesn't hold the question is left alone for a second each time.
  servers.cloud.wish({ wishes: [{ at: poll, answer: { status: 200, body: { job: null } } }] })
  const held = asked('cloud').length
  await clock.pass(40 * SECOND)
  assert.ok(asked('cloud').length - held <= 42)
})

test('a Cloud that forgot this computer gets it back, and one that doesn’t know the app is signed in to once', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, servers, places, tell, summary } = lending
  facts.status = 'connected'
  const sharing = await lending.open()
  await clock.pass(SECOND)
  const id = grantOf(lending, 'cloud')
  await servers.cloud.stop()
  await servers.cloud.start()
  await clock.pass(MINUTE)
  assert.equal(await tell('cloud', 'read notes/plan.md'), 'Water the plants')
  assert.equal(grantOf(lending, 'cloud'), id)

  servers.cloud.endSessions()
  await clock.pass(MINUTE)
  assert.deepEqual([facts.reconnects, sharing.cloudState(places.cloud).connected], [[places.cloud.origin], true])
  servers.cloud.endSessions()
  await clock.pass(5 * MINUTE)
  assert.equal(facts.reconnects.length, 1)
  const why = "this app's sign-in to it ended. Open it from this app to sign in again."
  assert.deepEqual(summary()?.problems, [{ name: 'My Cloud', why }])
  assert.deepEqual(summary()?.waiting, ['My Cloud'])
  await clock.pass(15 * MINUTE)
  assert.equal(sharing.cloudState(places.cloud).connected, true)
})

test('lending ends by itself where somebody else may be on the other side, and for each account alone', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, servers, places, asked, summary } = lending
  facts.status = 'connected'
  const sharing = await lending.open()
  await clock.pass(SECOND)
  servers.studio.wish({ identity: crypto.randomUUID() })
  await servers.studio.stop()
  await servers.studio.start()
  await clock.pass(MINUTE)
  assert.deepEqual(sharing.cloudState(places.studio).problem, 'machine-changed')
  assert.match(String(summary()?.problems?.[0]?.why), /^its address changed/)

  // The sign-in has to be renewed first.
  facts.status = 'reauth-required'
  sharing.cloudChanged()
  await clock.pass(MINUTE)
  assert.deepEqual([lending.told.at(-1)?.route, lending.told.at(-1)?.body], ['disconnect', { paused: true }])
  facts.status = 'connected'
  mkdirSync(join(lending.folder, 'stick'))
  const folder = { id: crypto.randomUUID(), path: join(lending.folder, 'stick'), write: true }
  await sharing.saveCloud(places.cloud, { folders: [folder], internet: true })

  // Another account takes over. This one's grants wait for it, and its Clouds hear nothing.
  const before = asked('cloud').length
  sharing.leaveAccount('ada')
  await sharing.goodbyesDone()
  assert.deepEqual([sharing.lendingToCloud(), asked('cloud').length], [false, before])
  facts.status = 'restoring'
  sharing.cloudChanged()
  await clock.pass(MINUTE)
  assert.equal(sharing.cloudState(places.cloud).enabled, true)

  facts.status = 'connected'
  sharing.cloudChanged()
  await clock.pass(SECOND)
  assert.equal(sharing.cloudState(places.cloud).connected, true)
  facts.account = 'bo'
  sharing.cloudChanged()
  await clock.pass(SECOND)
  // Bo is lent this computer anew, with nothing that Ada chose.
  const { cloud, folders } = Object(lending.file().records.cloud)
  assert.deepEqual([cloud.accountId, folders.length], ['bo', 1])
})

test('a start tells bots’ browsers whose all sign-ins of earlier versions can be', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, path, file } = lending
  facts.status = 'connected'
  const heard: (readonly string[])[] = []
  async function start(settings: object = file()) {
    writeFileSync(path, JSON.stringify(settings))
    const settleFormer = async (accounts: readonly string[]) => void heard.push(accounts)
    const sharing = await lending.open({ botBrowsers: { stopAll() {}, settleFormer } })
    await clock.pass(SECOND)
    sharing.close()
  }
  mkdirSync(join(path, '..'))
  await start({})
  await start()
  for (const account of ['own:garage', 'bo']) {
    const { records, ...others } = file()
    const studio = { ...records.studio, cloud: { ...Object(records.studio).cloud, accountId: account } }
    await start({ ...others, records: { ...records, studio } })
  }
  assert.deepEqual(heard, [[], ['ada'], ['ada'], ['ada', 'bo']])
})

test('the server that the bots moved to is lent like a Cloud, but runs commands only once the person says so', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, places, tell, summary } = lending
  facts.ownHome = 'office'
  const sharing = await lending.open()
  await clock.pass(SECOND)
  assert.equal(await tell('office', 'read notes/plan.md'), 'Water the plants')
  assert.match(await tell('office', 'run echo yes'), /not enabled/)
  assert.deepEqual([summary()?.clouds, summary()?.terminal, summary()?.typing], [['Office'], false, undefined])
  mkdirSync(join(lending.folder, 'garden'))
  await sharing.lendProjects([join(lending.folder, 'garden'), join(lending.folder, 'gone')], places.office)
  assert.deepEqual(
    sharing.cloudState(places.office).folders.map(({ name, write }) => [name, write]),
    [
      ['home', true],
      ['garden', true],
    ],
  )
  // Somebody else can sign in there now.
  await lending.invite('office')
  sharing.close()
  const again = await lending.open()
  await clock.pass(MINUTE)
  assert.equal(again.cloudState(places.office).connected, false)
  assert.match(String(summary()?.problems?.[0]?.why), /^other people sign in to it now/)
  rmSync(join(lending.folder, 'garden'), { recursive: true })

  // They come home, and the person signs in to the hosted service.
  facts.ownHome = undefined
  facts.status = 'connected'
  again.cloudChanged()
  await clock.pass(SECOND)
  assert.deepEqual([summary()?.clouds, summary()?.problems], [['My Cloud', 'Studio'], undefined])
})

test('a server of the person’s own is lent what they allowed it, until others sign in there', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, places, servers, window, asked, tell, summary, path } = lending
  const session = await window.fetch(`${places.office.origin}/api/auth/session`, { credentials: 'include' })
  const { id: sessionId, environmentId } = Object(await session.json())
  const key = { id: crypto.randomUUID(), secret: 'ab'.repeat(32), enabled: true, own: true, sessionId, environmentId }
  const record = { ...key, folders: [], terminal: true, computer: false }
  mkdirSync(join(path, '..'))
  writeFileSync(path, JSON.stringify({ version: 1, records: { office: record }, automatic: { paused: true } }))
  const screen = { ready: false, lent: false, reason: 'not-running', fix: 'start' } as const
  const control = { status: async () => screen, start: async () => screen, take: () => assert.fail() }
  const sharing = await lending.open({ screen: control })
  await clock.pass(SECOND)
  const { own, paused, connected } = sharing.state('office')
  assert.deepEqual([own, paused, connected, summary()?.clouds, asked('office')], [true, true, false, ['Office'], []])

  await sharing.resume()
  await clock.pass(SECOND)
  assert.equal(await tell('office', 'run echo yes'), 'yes\n')
  assert.deepEqual([summary()?.serverCommands, summary()?.terminal], [[environmentId], false])
  assert.deepEqual(summary()?.screen, screen, 'the tray tells what this server can’t use')
  await lending.invite('office')
  await servers.office.stop()
  await servers.office.start()
  await clock.pass(MINUTE)
  const { enabled, problem } = sharing.state('office')
  assert.deepEqual([enabled, problem], [false, 'not-own'])
})

test('a server saved by hand is lent only while that is allowed here, and the newest word about it wins', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, places, tell, asked, file } = lending
  const sharing = await lending.open()
  const input = { folders: [{ id: crypto.randomUUID(), path: join(lending.home, 'notes'), write: false }] }
  await assert.rejects(sharing.identity(places.office), /turned off on this computer/)
  assert.deepEqual(asked('office'), [])
  sharing.close()

  facts.othersAllowed = true
  const allowed = await lending.open()
  const identity = await allowed.observe(places.office)
  assert.ok(identity)
  const slow = allowed.save(places.office, { ...input, terminal: true }, identity)
  allowed.revoke(places.office)
  assert.deepEqual([(await slow).enabled, asked('office')], [false, []])

  const other = { ...identity, sessionId: crypto.randomUUID() }
  await assert.rejects(allowed.save(places.office, input, other), /Review computer access again/)
  await assert.rejects(allowed.save(places.office, {}, identity), /at least one folder/)
  await allowed.save(places.office, input, identity)
  await clock.pass(SECOND)
  assert.equal(await tell('office', 'read plan.md'), 'Water the plants')
  assert.equal(allowed.lentAs('office'), identity.environmentId)
  assert.equal(await allowed.observe(places.office), null)

  facts.othersAllowed = false
  await clock.pass(MINUTE)
  const before = asked('office').length
  await clock.pass(MINUTE)
  assert.deepEqual([allowed.state('office').enabled, asked('office').length], [true, before])
  allowed.decline(places.office, identity)
  assert.deepEqual(Object(file().records.office).secret, undefined)
  allowed.forget(places.office)
  assert.deepEqual(file().records, {})
})

test('quitting turns nothing off, and a full disk ends no grant and keeps none on that has ended', async (t) => {
  const lending = await createMadeUpLending(t)
  const { clock, facts, places, asked, tell, path } = lending
  facts.status = 'connected'
  const first = await lending.open()
  await clock.pass(SECOND)
  const id = grantOf(lending, 'cloud')
  first.close()
  await clock.pass(MINUTE)
  assert.equal(asked('cloud').includes('disconnect'), false)
  const second = await lending.open()
  await clock.pass(SECOND)
  assert.deepEqual([grantOf(lending, 'cloud'), second.cloudState(places.cloud).connected], [id, true])

  const blocked = `${path}.${process.pid}.tmp`
  mkdirSync(blocked)
  writeFileSync(join(blocked, 'full'), '')
  await assert.rejects(second.lendChrome(places.cloud, true))
  assert.equal(await tell('cloud', 'read notes/plan.md'), 'Water the plants')
  facts.status = 'signed-out'
  second.cloudChanged()
  await clock.pass(SECOND)
  facts.status = 'unavailable'
  second.cloudChanged()
  const before = asked('cloud').length
  await clock.pass(MINUTE)
  assert.deepEqual([second.cloudState(places.cloud).enabled, asked('cloud').length], [false, before])
  rmSync(blocked, { recursive: true })
})
