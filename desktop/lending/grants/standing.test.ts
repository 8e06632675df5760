import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type SignIn, standingOf } from './standing.ts'

const HERE = 'https://cloud.example'
const THERE = 'https://elsewhere.example'

test('a grant runs, waits or ends by the sign-in, the pause, the keyring and the Cloud’s sleep', () => {
  const cloud = { accountId: 'ada', origin: HERE }
  const signIn = (status: SignIn['status'], accountId: string | null = 'ada', origin: string | null = HERE) => ({
    signIn: { status, accountId, origin },
  })
  const connected = signIn('connected')
  const cases: [told: string, given: object][] = [
    ['run', connected],
    // A word that can't be had now takes nothing back.
    ['run', signIn('unavailable', 'ada', null)],
    ['wait sign-in', signIn('unavailable', null, null)],
    ['wait sign-in', { signIn: undefined }],
    ['wait sign-in', signIn('restoring', null, null)],
    ['wait sign-in', signIn('reauth-required')],
    ['end signed-out', signIn('signed-out', null, null)],
    ['end account-changed', signIn('connected', 'bo')],
    ['end account-changed', signIn('connected', 'bo', THERE)],
    ['end machine-changed', signIn('connected', 'ada', THERE)],
    ['end machine-changed', { ...connected, origin: THERE }],
    ['wait person', { ...connected, paused: true }],
    // Whoever signs out while it is paused has signed out.
    ['end signed-out', { ...signIn('signed-out', null, null), paused: true }],
    ['wait keyring', { ...connected, grant: { cloud } }],
    ['wait wake', { ...connected, asleep: true }],
    ['run', { grant: { own: true, secret: 's' } }],
    ['wait person', { grant: { own: true, secret: 's' }, paused: true }],
    // The pause is for what is the person's own.
    ['run', { grant: { secret: 's' }, paused: true }],
  ]
  const told = cases.map(([, given]) => {
    const about = { grant: { cloud, secret: 's' }, origin: HERE, signIn: undefined, paused: false, asleep: false }
    const standing = standingOf({ ...about, ...given })
    return Object.values(standing).join(' ')
  })
  assert.deepEqual(
    told,
    cases.map(([expected]) => expected),
  )
})
