import assert from 'node:assert/strict'
import { test } from 'node:test'
import { settle } from '../../../test/support/made-up-clock.ts'
import type { CloudAccountState } from '../../cloud/clouds/account-state.ts'
import { createTeamJoin } from './team-join.ts'
import { createTeamLanding } from './team-landing.ts'

const ACME = '0b8f0a0e-52a1-4c1f-9d7e-1f2a3b4c5d6e'
const ZETA = '0b8f0a0e-52a1-4c1f-9d7e-1f2a3b4c5d6f'
const account = { id: 'ada', email: 'ada@sea.test' }
const restoring: CloudAccountState = { status: 'signed-out', message: 'restoring' }
const signedOut: CloudAccountState = { status: 'signed-out' }
const connecting: CloudAccountState = { status: 'connecting' }
const inTeams = (...ids: string[]): CloudAccountState => ({
  status: 'connected',
  account,
  verifiedAt: 1,
  teams: ids.map((id) => ({ id, name: id === ACME ? 'Acme' : 'Zeta', role: 'member', machine: null })),
})

/** An app that notes what it does, and an account that says what a test wants. */
function madeUp({ state = signedOut, ready = true, record = undefined as unknown, ownPlace = false } = {}) {
  const did: string[] = []
  const app = { state, fresh: undefined as CloudAccountState | undefined, ready, yes: false, time: 0, record }
  let answer = Promise.withResolvers<boolean>()
  const landing = createTeamLanding({
    file: {
      read: () => app.record,
      write(value) {
        app.record = value
      },
    },
    open: ({ name }) => did.push(`land in ${name}`),
    hasOwnPlace: () => ownPlace,
    log: (line) => did.push(line),
  })
  const join = createTeamJoin({
    account: () => ({
      state: () => app.state,
      async refresh() {
        did.push('read')
        app.state = app.fresh ?? app.state
        join.changed(app.state)
        return app.state
      },
      async begin() {
        did.push('sign in')
        return app.state
      },
      async signInAgain() {
        did.push('sign in again')
        return app.state
      },
    }),
    canOpen: () => app.ready,
    addAccount: () => did.push('add account'),
    open(team) {
      landing.opened(team.id)
      did.push(`open ${team.name}`)
    },
    askForOther(email) {
      did.push(`ask ${email}`)
      return answer.promise
    },
    reveal: () => did.push('reveal'),
    showAccount: () => did.push('account'),
    now: () => app.time,
    log() {},
  })
  return {
    app,
    join,
    landing,
    async say(...states: CloudAccountState[]) {
      for (const next of states) {
        app.state = next
        join.changed(next)
        landing.changed(next)
      }
      await settle()
      return did.splice(0)
    },
    async did() {
      await settle()
      return did.splice(0)
    },
    async answers(yes: boolean) {
      answer.resolve(yes)
      await settle()
      answer = Promise.withResolvers()
      return did.splice(0)
    },
  }
}

test('a link opens its team once, as soon as somebody is signed in who is in it', async () => {
  const joined = madeUp({ state: inTeams(ZETA) })
  joined.app.fresh = inTeams(ZETA, ACME)
  joined.join.request(ACME)
  assert.deepEqual(await joined.did(), ['reveal', 'read', 'open Acme'], 'joined a moment ago')
  assert.deepEqual(await joined.say(inTeams(ACME)), [])

  const out = madeUp()
  out.join.request(ACME)
  assert.deepEqual(await out.did(), ['reveal', 'sign in'])
  assert.deepEqual(await out.say(connecting, inTeams(ACME)), ['open Acme'])

  const silent = madeUp({ state: { status: 'signed-out', message: 'signin-failed' } })
  silent.join.request(ACME)
  assert.deepEqual(await silent.did(), ['reveal', 'sign in', 'account'])

  const again = madeUp({ state: { status: 'reauth-required' } })
  again.join.request(ACME)
  assert.deepEqual(await again.did(), ['reveal', 'sign in again'])
})

test('the link that started the app does nothing before the app can show something, and not for ever', async () => {
  const { app, join, say, did } = madeUp({ state: restoring, ready: false })
  join.request(ACME, { launch: true })
  assert.deepEqual(await did(), [])
  app.ready = true
  join.deliver()
  assert.deepEqual(await did(), [], 'the saved sign-in is still being read')
  assert.deepEqual(await say(signedOut), ['sign in'])
  app.time = 30 * 60_000
  assert.deepEqual(await say(inTeams(ACME)), [])
})

test('who isn’t in the team is asked once for another address; Cancel drops that link alone', async () => {
  const { join, did, answers, say } = madeUp({ state: inTeams() })
  join.request(ACME)
  assert.deepEqual(await did(), ['reveal', 'read', 'ask ada@sea.test'])
  assert.deepEqual(await say(inTeams()), [])
  join.request(ZETA)
  assert.deepEqual(await did(), ['reveal', 'read'], 'one question at a time')
  await answers(false)
  assert.deepEqual(await say(inTeams(ACME)), [])
  assert.deepEqual(await say(inTeams(ZETA)), ['open Zeta'])

  join.request(ACME)
  await did()
  assert.deepEqual(await answers(true), ['add account'])
  assert.deepEqual(await say(inTeams(ACME)), ['open Acme'])

  const offline = madeUp({ state: inTeams() })
  offline.app.time = 2
  offline.join.request(ACME)
  assert.deepEqual(await offline.did(), ['reveal', 'read'], 'nobody has said yet that they aren’t in it')
  assert.deepEqual(await offline.say(inTeams()), [])
  assert.deepEqual(await offline.say({ ...inTeams(), verifiedAt: 3 }), ['ask ada@sea.test'])

  const signedIn = madeUp()
  signedIn.join.request(ACME)
  await signedIn.did()
  assert.deepEqual(await signedIn.say(connecting, inTeams()), ['ask ada@sea.test'], 'by the link’s own sign-in')
})

test('the first sign-in on a device lands an invited person in their team, and never again', async () => {
  const invited = { ...inTeams(ACME), landing: { teamId: ACME } }
  const fresh = madeUp()
  assert.deepEqual(await fresh.say(restoring, signedOut, connecting, invited), ['land in Acme'])
  assert.deepEqual(fresh.app.record, { teams: [ACME], accounts: ['ada'] })
  assert.deepEqual(await fresh.say(signedOut, connecting, invited), [])

  for (const [why, given, states] of [
    ['a restored sign-in', {}, [restoring, invited]],
    ['another account was here', { record: { teams: [], accounts: ['bea'] } }, [signedOut, invited]],
    ['a place of their own', { ownPlace: true }, [signedOut, invited]],
    ['a team that isn’t listed', {}, [signedOut, { ...inTeams(ZETA), landing: { teamId: ACME } }]],
  ] as const)
    assert.deepEqual(await madeUp(given).say(...states), [], why)
})

test('who comes by a link lands where it leads, and nowhere else', async () => {
  for (const [link, name] of [
    [ACME, 'Acme'],
    [ZETA, 'Zeta'],
  ] as const) {
    const { join, say, did } = madeUp()
    join.request(link)
    await did()
    assert.deepEqual(await say(connecting, { ...inTeams(ACME, ZETA), landing: { teamId: ACME } }), [`open ${name}`])
  }
})
