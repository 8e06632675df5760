import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { createMadeUpPlaces, LOCAL, noHome, noWorkspaces } from '../switching/made-up-places.ts'
import { createSwitching } from '../switching/switching.ts'
import { createForgetPlace } from './forget-place.ts'
import type { PurgeRefusal } from './purge-folder.ts'

const office: RemoteEntry = { id: 'office', kind: 'remote', name: 'Office', origin: 'https://office.example:8443' }
const tunnelled: RemoteEntry = {
  id: 'mini',
  kind: 'remote',
  name: 'Mini',
  origin: 'http://127.0.0.1:40100',
  ssh: { target: 'mini', remotePort: 8799, localPort: 40100, folder: 'marlzelk' },
}
const logoutOf = ({ origin }: RemoteEntry) => `${origin}/api/auth/logout`
const logout = logoutOf(office)

afterEach(() => setLocalOrigin(undefined))

async function computer(server = office) {
  const memory = createMemoryShell()
  const { shell, person, web, seen } = memory
  const made = await createMadeUpPlaces(memory, [server])
  const { places, folders, clicks, mainWindow, remember, log, lines } = made
  const { goTo, toThisComputer } = createSwitching({
    places,
    defaultDir: made.dir('own'),
    folders,
    clicks,
    mainWindow,
    localPage: () => `${LOCAL}/`,
    home: noHome,
    workspaces: noWorkspaces,
    servers: { tunnelReady: async () => {}, opens: async () => true },
    signedIn: async () => false,
    remember,
    log,
  })
  const purge = { refusal: undefined as PurgeRefusal | undefined }
  const forget = createForgetPlace({
    places,
    desk: shell.desk,
    mainWindow: mainWindow.current,
    session: shell.profiles.get,
    purgeFolder: async ({ id }) => {
      made.note(`purge ${id}`)
      return purge.refusal
    },
    stopSharing: ({ id }) => made.note(`stop sharing ${id}`),
    microphone: { forget: (origin) => made.note(`microphone ${origin}`) },
    lookAtHome() {
      throw new Error('no home')
    },
    toThisComputer,
    t: englishText.t,
    log,
  })
  web.reply(logoutOf(server), () => {
    made.note('sign out')
    return new Response()
  })
  const saved = () => places.current().environments.map(({ id }) => id)
  return { ...made, goTo, forget, purge, saved, lines, person, web, cleared: () => seen.session().cleared }
}

test('a server is forgotten at the person’s word, and signed out there, but its host’s other servers are not', async () => {
  const { forget, saved, did, person, web, cleared, lines } = await computer()
  const kept = forget('office')
  const box = await person.answer('Cancel')
  assert.deepEqual([box.message, await kept, did()], ['Remove Office from this app?', undefined, []])

  const gone = forget('office')
  await person.answer('Remove')
  assert.deepEqual([await gone, saved()], [{ ok: true }, ['w', 'p']])
  assert.deepEqual(did(), ['stop sharing office', 'save local', `microphone ${office.origin}`, 'sign out'])
  const asked = web.requests.find(({ url }) => url === logout)
  assert.deepEqual([asked?.method, asked?.headers.get('origin')], ['POST', office.origin])
  const kinds = ['local-storage', 'indexed-db', 'service-workers', 'cache-storage', 'files']
  assert.deepEqual(cleared(), [{ origin: office.origin, kinds }])
  assert.equal(lines.at(-1), 'own home: no home')
  assert.equal(await forget('office'), undefined)
})

test('a server that can’t be told is forgotten all the same, and the person hears of it', async () => {
  const { forget, saved, person, web, cleared, lines } = await computer()
  web.reply(logout, () => new Response('', { status: 503 }))
  const gone = forget('office', { confirmed: true })
  assert.match((await person.answer('OK')).message, /not signed out/)
  assert.deepEqual([await gone, saved(), cleared().length], [{ ok: true }, ['w', 'p'], 1])
  assert.ok(lines.includes('forget server: logout skipped (HTTP 503)'))
})

test('a server behind a tunnel is signed out while the tunnel stands', async () => {
  const { forget, did } = await computer(tunnelled)
  assert.deepEqual(await forget('mini', { confirmed: true }), { ok: true })
  assert.deepEqual(did(), ['sign out', 'stop sharing mini', 'save local', `microphone ${tunnelled.origin}`])
})

test('forgetting the server on screen leads back to this computer, on its own folder', async () => {
  const { goTo, forget, places, lease, dir, page } = await computer()
  await goTo('w')
  await goTo('office')
  assert.deepEqual([lease.dir(), page.url()], [dir('work'), office.origin])
  assert.deepEqual(await forget('office', { confirmed: true }), { ok: true })
  await until('this computer’s page', () => page.url() === `${LOCAL}/`)
  assert.deepEqual([lease.dir(), places.current().activeId], [dir('own'), 'local'])
})

test('a folder is forgotten without a question, unless it is on screen or its data can’t go', async () => {
  const { goTo, forget, purge, saved, did, broken } = await computer()
  await goTo('w')
  did()
  assert.deepEqual(await forget('w', { purge: true }), { ok: false, error: 'active' })
  purge.refusal = 'busy'
  assert.deepEqual(await forget('p', { purge: true }), { ok: false, error: 'busy' })
  assert.deepEqual([did(), saved().length], [['purge p'], 3])

  purge.refusal = undefined
  broken.add('save w')
  await assert.rejects(forget('p'), /no save/)
  assert.equal(saved().length, 3)
  broken.clear()
  did()
  assert.deepEqual(await forget('p', { purge: true }), { ok: true })
  assert.deepEqual(
    [did(), saved()],
    [
      ['purge p', 'stop sharing p', 'save w'],
      ['w', 'office'],
    ],
  )
})
