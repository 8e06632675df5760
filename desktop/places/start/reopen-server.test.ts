import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { settle } from '../../../test/support/made-up-clock.ts'
import type { SshRecord } from '../../ground/saved-places/cleaning.ts'
import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'
import { withActive, withoutEnvironment } from '../environments/edits.ts'
import { createServerReopening, createWayBack } from './reopen-server.ts'

const origin = 'https://studio.example'
const description = `${origin}/.well-known/marlzelk/environment`
const session = `${origin}/api/auth/session`
const json =
  (body: object, status = 200) =>
  () =>
    Response.json(body, { status })
const signedIn = json({ kind: 'session' })

function saved({ activeId = 'local', ownId = async (): Promise<string | undefined> => 'mine' } = {}) {
  const { shell, web } = createMemoryShell()
  const limit = new AbortController()
  const did: string[] = []
  let chose = false
  let taken = false
  let isUp = false
  let state: EnvironmentsState = {
    environments: [
      { id: 's', kind: 'remote', name: 'Studio', origin },
      { id: 'home', kind: 'remote', name: 'My Cloud', origin: 'https://cloud.example', home: true },
    ],
    activeId,
  }
  const persistEnvironments = (next: EnvironmentsState) => {
    state = next
    did.push(`on ${next.activeId}`)
  }
  const window = shell.windows.make({ title: '', box: { width: 1, height: 1 }, bridge: { script: '' } })
  let current: typeof window | undefined
  const needs: Omit<Parameters<typeof createServerReopening>[0], 'ownEnvironmentId' | 'personChose'> = {
    places: {
      isWhole: () => true,
      current: () => state,
      persistEnvironments,
      stayHere: () => persistEnvironments(withActive(state, 'local')),
      bootFolder: async (dataDir) => ({ dataDir }),
    },
    mainWindow: {
      current: () => current,
      create(options) {
        did.push(`window ${options?.deferNavigation}`)
        current = window
        return window
      },
      async navigate(url) {
        did.push(url)
        return true
      },
    },
    fetch: shell.profiles.get().fetch,
    isStranger: async () => taken,
    tunnelReady: async () => isUp,
  }
  const open = createServerReopening({
    ...needs,
    ownEnvironmentId: ownId,
    personChose: () => chose,
    timeLimit: () => limit.signal,
  })
  return {
    open,
    goBack: createWayBack({ ...needs, remember: () => did.push('forget') }),
    did,
    web,
    cookies: shell.profiles.get().cookies,
    timeIsUp: () => limit.abort(),
    remove: () => {
      state = withoutEnvironment(state, 's')
    },
    choose: () => {
      chose = true
    },
    put(ssh: SshRecord, up: boolean) {
      isUp = up
      state = { ...state, environments: state.environments.map((entry) => ({ ...entry, ssh })) }
    },
    take(byAnother: boolean) {
      taken = byAnother
    },
  }
}

test('a saved server opens again where this app is signed in, and only its sign-in page learns who asks', async () => {
  const { open, did, web, cookies } = saved()
  await cookies.set(origin, { name: 'sid', value: '1' })
  web.reply(description, json({ environmentId: 'theirs' }))
  web.reply(session, signedIn)
  assert.equal(await open('s'), true)
  assert.deepEqual(did, ['on s', 'window true', origin])
  assert.deepEqual(
    web.requests.map(({ url, headers }) => [url, headers.get('cookie')]),
    [
      [description, null],
      [session, 'sid=1'],
    ],
  )
  assert.deepEqual([await open('home'), await open('x')], [false, false])
  assert.equal(web.requests.length, 2)
})

test('what would only ask to pair, is this computer itself or doesn’t answer is left alone', async () => {
  const unreadable = () => Promise.reject(new Error('no server'))
  const cases: [describe: () => Response, session: () => Response, answer: unknown, ownId?: () => Promise<string>][] = [
    [json({}), json({}, 401), 'sign-in'],
    [json({}, 404), json({ kind: 'loopback' }), 'sign-in'],
    [() => new Response('<p>', { status: 302, headers: { location: '/in' } }), () => new Response('<p>'), 'sign-in'],
    [json({ environmentId: 'mine' }), signedIn, 'own'],
    [json({}), json({ kind: 'session', environmentId: 'mine' }), 'own'],
    [json({ environmentId: 'mine' }), json({}, 403), 'sign-in', unreadable],
    [json({}, 503), signedIn, false],
  ]
  for (const [describe, ask, answer, ownId] of cases) {
    const { open, did, web } = saved({ activeId: 's', ...(ownId && { ownId }) })
    web.reply(description, describe)
    web.reply(session, ask)
    assert.equal(await open('s'), answer)
    assert.deepEqual(did, answer ? ['on local'] : [])
  }
  const { open, web } = saved()
  for (const failure of ['ERR_CONNECTION_REFUSED', 'ERR_CERT_DATE_INVALID']) {
    web.fail(description, failure)
    assert.equal(await open('s'), false)
  }
})

test('a silent server holds nobody up, nor does a silent server of this computer’s own', async () => {
  const silent = saved()
  silent.web.hold(description)
  const opened = silent.open('s')
  await settle()
  silent.timeIsUp()
  assert.equal(await opened, false)

  const alone = saved({ ownId: () => new Promise(() => {}) })
  alone.web.reply(session, signedIn)
  const found = alone.open('s')
  await settle()
  alone.timeIsUp()
  assert.equal(await found, true)
})

test('a server that was removed during the look, or left for another place, doesn’t open', async () => {
  for (const [change, answer] of [
    ['remove', false],
    ['choose', undefined],
  ] as const) {
    const start = saved()
    start.web.reply(session, signedIn)
    const release = start.web.hold(description)
    const opened = start.open('s')
    await settle()
    start[change]()
    release()
    assert.equal(await opened, answer)
    assert.deepEqual(start.did, [])
  }
})

test('the way back to the server that has the bots leads there also without a sign-in, but not once it is left', async () => {
  const { goBack, did, web, remove, take } = saved()
  const going = new AbortController()
  web.reply(description, json({}, 503))
  assert.equal(await goBack({ origin }, going.signal), false)
  web.fail(description, 'ERR_CERT_DATE_INVALID')
  assert.equal(await goBack({ origin }, going.signal), 'untrusted')
  web.reply(description, json({}))
  web.reply(session, json({}, 401))
  take(true)
  assert.equal(await goBack({ origin }, going.signal), false, 'another program has its address')
  take(false)
  assert.equal(await goBack({ origin }, going.signal), true)
  assert.deepEqual(did.splice(0), ['forget', 'on s', origin])

  const late = goBack({ origin }, going.signal)
  going.abort()
  assert.equal(await late, false)
  remove()
  assert.equal(await goBack({ origin }, new AbortController().signal), false)
  assert.deepEqual(did, [])
})

test('a server behind SSH is asked once the way to it is open, and isn’t taken for one that is gone before', async () => {
  const { open, goBack, put, web, did } = saved()
  const ssh = { target: 'garage', localPort: 47_100, remotePort: 8799, folder: 'zelk' }
  web.reply(description, json({}))
  web.reply(session, signedIn)
  put(ssh, false)
  assert.deepEqual([await open('s'), await goBack({ origin }, new AbortController().signal)], ['cut off', false])
  assert.deepEqual([web.requests.length, did], [0, []])
  put(ssh, true)
  assert.equal(await open('s'), true)
})
