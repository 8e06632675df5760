import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { bothEnds } from '../../../test/support/both-ends.ts'
import { type Blade, createBlade, surviveCuts } from '../../../test/support/cuts.ts'
import { fillHome } from '../../../test/support/full-home.ts'
import { openTwoHomes } from '../../../test/support/home-between.ts'
import { openWorldWindow } from '../../../test/support/world-window.ts'
import type { Fetch } from '../../ground/requests.ts'
import type { EnvironmentEntry, RemoteEntry } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { openServerSession } from '../../places/servers/own-server.ts'
import type { FreezeMarker } from '../../this-computer/workspaces/own-copy-files.ts'
import { moveFile } from '../one-home/move-file.ts'
import { leavingNoCopies } from './copies-there.ts'
import { cameFromServer } from './home-removed.ts'
import { createOwnHome } from './own-home.ts'
import { noteUnknownHome } from './unknown-home.ts'

const { t: words } = englishText
const ANOTHER = 'a3f1c2d4-0000-4000-8000-000000000001'
const ROUTINE = { id: 'r1', botId: 'scout', title: 'r1', prompt: 'Look.', every: 86_400_000 }
const NEW_ADDRESS = 'https://new-garage.test'

/** This computer and a server of the person's own, which their window is signed in at. */
async function openGarage(home: string) {
  const two = await openTwoHomes(home, (world) => world.server({ name: 'Garage' }))
  const { world, clock, to } = two
  const window = openWorldWindow(world)
  await window.signIn(to)
  const saved: EnvironmentEntry[] = [{ id: 'g', kind: 'remote', name: 'Garage server', origin: to.origin }]
  const state = { whole: true, movingToCloud: false, version: '1.0.0', leaves: () => false, whileAsked() {} }
  /** The server answers at its new address, too. */
  const fetch: Fetch = async (url, init) => {
    state.whileAsked()
    return world.fetch(url.replace(NEW_ADDRESS, to.origin), init)
  }
  const net = { fetch, cookieFetch: window.fetch, clock }

  /** The app as it starts. */
  async function start(blade: Blade = createBlade()) {
    const log: string[] = []
    async function open() {
      const chosen = own.chosen()
      if (!chosen) throw new Error('no home')
      return openServerSession(chosen, { ...net, t: words })
    }
    const app = await two.start(blade, {
      open,
      sending: (send) =>
        leavingNoCopies(send, {
          file: moveFile({ path: join(home, 'own-home-copies.json'), log() {} }),
          startedAt: () => app.journal()?.startedAt,
          session: open,
          me: async () => ({ id: 'computer-here', name: 'Here' }),
        }),
      needs: { cloud: () => own.target(), me: async () => null, version: state.version },
      ways: {
        ended: cameFromServer({ goesOn: () => own.goesOn(), isReplaced: () => own.chosen()?.isLeft === true }),
      },
    })
    const own = createOwnHome({
      ...net,
      environments: () => saved,
      isWhole: () => state.whole,
      saveAgain: ({ id, name, origin }) => void saved.push({ id, kind: 'remote', name, origin }),
      choice: app.file('own-home-choice.json'),
      met: app.file('own-home-servers.json'),
      phase: () => app.journal()?.phase,
      move: async () => app,
      movingToCloud: () => state.movingToCloud,
      changed() {},
      begun() {},
      async leaves(name) {
        log.push(`leaves ${name}?`)
        return state.leaves()
      },
      log: (line) => log.push(line),
      t: words,
    })
    return { app, own, log }
  }
  return { ...two, window, saved, state, start }
}
type Garage = Awaited<ReturnType<typeof openGarage>>

async function garage(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'own-home-'))
  const opened = await openGarage(home)
  t.after(async () => {
    await opened.world.close()
    rmSync(home, { recursive: true, force: true })
  })
  return opened
}

async function moveThere({ start }: Garage, blade?: Blade) {
  const { app, own } = await start(blade)
  own.look()
  if (!own.active()) await own.start('g')
  await app.goOn(() => app.journal()?.phase === 'done')
  own.close()
  return own
}

test('a move to a server of the person’s own that is killed at any moment ends there whole', () =>
  surviveCuts(
    {
      async prepare(home) {
        const { here, world } = await openGarage(home)
        await fillHome(here)
        await world.close()
      },
      async open(home) {
        const garage = await openGarage(home)
        const { from, to, world } = garage
        return {
          run: (blade) => moveThere(garage, blade),
          change: async () => {},
          ends: () => bothEnds(from.dataDir, to.dataDir),
          close: world.close,
        }
      },
    },
    { some: 4 },
  ))

test('only a server that is the person’s alone becomes home, and only one home at a time', async (t) => {
  const { start, saved, state, to, window } = await garage(t)
  const { own } = await start()
  const cases: [RegExp, () => unknown][] = [
    [/isn't in this app/, () => saved.splice(0, 1, { ...entry, home: true })],
    [/Garage server has other people on it, so your bots stay here\./, () => window.signIn(to, { role: 'member' })],
    [/This app isn't signed in to Garage server\./, () => window.signOut(to)],
    [
      /moving to My Cloud/,
      () => Object.assign(state, { whileAsked: () => Object.assign(state, { movingToCloud: true }) }),
    ],
  ]
  const [entry] = saved as [RemoteEntry]
  for (const [message, given] of cases) {
    await given()
    await assert.rejects(own.start('g'), { message })
    assert.equal(own.active(), false)
    saved.splice(0, 1, entry)
    // The others leave.
    to.endSessions()
    await window.signIn(to)
  }
  Object.assign(state, { movingToCloud: false, whileAsked() {} })
  const first = own.start('g')
  await assert.rejects(Promise.all([first, own.start('g')]), { message: /already moving/ })
  assert.deepEqual(own.chosen(), { id: 'g', origin: to.origin, environmentId: to.identity(), name: 'Garage server' })
  own.close()
})

test('another server at the home’s address is asked who it is, and gets nothing more; the person may go on here', async (t) => {
  const opened = await garage(t)
  const { state, to, here, clock } = opened
  await here.call('POST', '/api/bots', { id: 'scout', name: 'Scout' })
  await here.call('POST', '/api/routines', ROUTINE)
  await moveThere(opened)
  const right = await opened.start()
  right.own.arrived(to.origin)
  await clock.pass(1_000)
  right.own.close()
  assert.deepEqual(right.log, [])
  to.wish({ identity: ANOTHER })
  state.version = '2.0.0'
  const { own, app, log } = await opened.start()
  const before = to.asked().length
  own.refresh()
  own.look()
  for (const _ of 'ab') {
    own.arrived(to.origin)
    await clock.pass(60_000)
  }
  const asked = to.asked().slice(before)
  assert.deepEqual([...new Set(asked.map(({ url }) => url))], ['/.well-known/marlzelk/environment'])
  assert.equal(app.journal()?.version, '1.0.0')
  assert.equal(own.home()?.id, 'g', 'it stays home')
  assert.deepEqual(log, ['leaves Garage server?'])
  own.close()

  // The app ends as they say so.
  const next = await opened.start()
  state.leaves = () => {
    next.own.close()
    return true
  }
  next.own.arrived(to.origin)
  await clock.pass(1_000)
  const last = await opened.start()
  last.own.look()
  await last.app.goOn(() => !last.own.active())
  assert.equal(Object((await here.call('GET', '/api/move/freeze')).body).frozen, false)
  // In another network, the home may only seem to be gone.
  assert.equal(Object((await here.call('GET', '/api/routines')).body).routines[0].enabled, false)
  assert.partialDeepStrictEqual(last.app.view(), { phase: 'back', gone: true, place: 'Garage server' })
  assert.equal(last.app.journal()?.elsewhere, undefined)
  last.own.close()
})

test('whoever keeps the bots here after all has them here, until the server has them', async (t) => {
  const opened = await garage(t)
  const { here, there, clock } = opened
  for (const id of ['scout', 'both']) await here.call('POST', '/api/bots', { id, name: id })
  await there.call('POST', '/api/bots', { id: 'both', name: 'both' })
  await here.call('POST', '/api/bots/scout/messages', { text: 'wait 600' })
  const { own, app } = await opened.start()
  await own.start('g')
  await clock.pass(60_000)
  assert.partialDeepStrictEqual(app.view(), { phase: 'wait', waitingFor: 'scout' })
  assert.equal(own.callOff(), true)
  await clock.pass(30 * 60_000)
  assert.deepEqual([own.active(), app.journal(), app.keeps()], [false, null, false])
  const stands = async (id: string) => Object((await there.call('GET', `/api/bot-moves/${id}`)).body).movedTo?.team.id
  assert.deepEqual(
    [await stands('scout'), await stands('both')],
    ['computer-here', undefined],
    'it answers in one place',
  )
  assert.equal(Object((await here.call('GET', '/api/move/freeze')).body).frozen, false)
  own.close()

  await moveThere(opened)
  const later = await opened.start()
  assert.equal(later.own.callOff(), false, 'they live there')
  later.own.close()
})

test('a home is saved again where a broken list of places has lost it, and stays home at a new address', async (t) => {
  const opened = await garage(t)
  const { saved, state, here, clock } = opened
  await moveThere(opened)
  const { own } = await opened.start()
  const stays = async () => {
    own.look()
    await clock.pass(1_000)
    assert.equal(Object((await here.call('GET', '/api/move/freeze')).body).frozen, true)
    return own.home()?.id
  }
  const [entry] = saved.splice(0) as [RemoteEntry]
  state.whole = false
  assert.equal(await stays(), 'g')
  saved.splice(0)
  assert.equal(await stays(), undefined, 'the person took it off since')
  state.whole = true
  saved.push({ ...entry, id: 'new', origin: NEW_ADDRESS })
  assert.equal(await stays(), 'new')
  own.close()
})

test('a server that says it is the home that was taken off the list neither becomes home nor counts as one that runs', async (t) => {
  const opened = await garage(t)
  const { saved, world, to, here, clock } = opened
  const eve = await world.server({ name: 'Eve' })
  await here.call('POST', '/api/bots', { id: 'scout', name: 'Scout' })
  await here.call('POST', '/api/routines', ROUTINE)
  await moveThere(opened)
  saved.push({ id: 'eve', kind: 'remote', name: 'Eve', origin: eve.origin })
  const before = await opened.start()
  await before.own.refresh()
  before.own.close()
  eve.wish({ identity: to.identity() })
  const { own, app } = await opened.start()
  await own.refresh()
  await to.stop()
  // Their word is asked for anew by then.
  await clock.pass(660_000)
  await own.refresh()
  saved.shift()
  own.look()
  await app.goOn(() => !own.active())
  assert.equal(Object((await here.call('GET', '/api/move/freeze')).body).frozen, false)
  assert.equal(Object((await here.call('GET', '/api/routines')).body).routines[0].enabled, true)
  own.close()
})

test('a home that is taken off the list gives this computer back, and no automation runs at both', async (t) => {
  const lost = 'unasked, as the app’s own files are gone'
  for (const said of ['answered', 'unanswered', 'unasked since the app began', 'asked without a network', lost]) {
    const goesOn = said !== 'unanswered'
    const opened = await garage(t)
    const { saved, to, here, clock } = opened
    await here.call('POST', '/api/bots', { id: 'scout', name: 'Scout' })
    await here.call('POST', '/api/routines', ROUTINE)
    await moveThere(opened)
    if (said === lost) {
      const { app } = await opened.start()
      app.close()
      const journal = app.file('one-home.json')
      for (const file of [journal, app.file('own-home-choice.json')]) file.write(null)
      const marker = (await here.call('GET', '/api/move/freeze')).body as FreezeMarker
      const note = (environments: readonly EnvironmentEntry[], stayHere: () => void) =>
        noteUnknownHome({ marker, journal, environments, stayHere })
      note(saved, () => assert.fail('It is known.'))
      opened.state.whole = false
      assert.throws(() => note([], () => assert.fail('The app is killed.')))
      note([], () => {
        opened.state.whole = true
      })
    }
    const { own, app } = await opened.start()
    if (!goesOn) await to.stop()
    if (said.endsWith('network'))
      opened.state.whileAsked = () => {
        throw new TypeError('fetch failed', { cause: { code: 'ENETUNREACH' } })
      }
    if (!said.startsWith('unasked')) own.refresh()
    // What the server said counts until it is asked again.
    await clock.pass(660_000)

    saved.splice(0)
    const before = to.asked().length
    own.look()
    await app.goOn(() => app.journal()?.phase === 'back' && !own.active())
    const { phase, elsewhere } = app.journal() ?? {}
    assert.deepEqual([phase, elsewhere?.name], ['back', goesOn ? 'Garage server' : undefined], said)
    assert.equal(Object((await here.call('GET', '/api/move/freeze')).body).frozen, false)
    assert.equal(Object((await here.call('GET', '/api/routines')).body).routines[0].enabled, !goesOn)
    assert.equal(to.asked().length, before, 'nothing is asked of the server')
  }
})
