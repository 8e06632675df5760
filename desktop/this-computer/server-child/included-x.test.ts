import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import type { Child } from '../../../platform/children.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createDesktopIncludedPages } from './included-pages.ts'
import { createDesktopIncludedX, type ServiceAccess, type SignInState } from './included-x.ts'

const access = { url: 'https://service.example/pages', token: 'secret' }
const paid = { plan: 'pro', status: 'active', version: 1 }
const signedIn = (more: Partial<SignInState> = {}): SignInState => ({
  status: 'connected',
  deviceId: 'd1',
  entitlement: paid,
  ...more,
})

let clock: ReturnType<typeof createMadeUpClock>
let posts: unknown[]
let asks: number[]
let answer: () => Promise<ServiceAccess | null>

const ask = () => {
  asks.push(clock.now())
  return answer()
}
const needs = () => ({
  account: () => ({ pagesAccess: ask, xResearchAccess: ask }),
  server: () => ({ post: (message: object) => posts.push({ ...message, type: undefined }) }) as unknown as Child,
  log: assert.fail,
  clock,
  random: () => 0.5,
})
const told = () => posts.splice(0).map((post) => JSON.parse(JSON.stringify(post)))

beforeEach(() => {
  clock = createMadeUpClock()
  posts = []
  asks = []
  answer = async () => access
})

test('asks once for a sign-in, and gives the same access back after an outage or a new server', async () => {
  const pages = createDesktopIncludedPages(needs())
  await pages.onState(signedIn({ entitlement: null }))
  await pages.onState(signedIn({ entitlement: null }))
  assert.deepEqual(told(), [{ access }])
  pages.serverStarted()
  await pages.onState(signedIn({ status: 'unavailable' }))
  await pages.onState(signedIn({ status: 'unavailable' }))
  pages.serverStarted()
  await pages.onState(signedIn())
  assert.deepEqual(told(), [{ access }, { access: null }, { access }])
  await pages.onState({ status: 'signed-out' })
  await pages.onState({ status: 'signed-out' })
  assert.deepEqual(told(), [{ access: null }])
  await pages.onState(signedIn())
  assert.equal(asks.length, 2, 'a new sign-in asks anew')
})

test('only a paid plan gets research access; a "no" stands until the plan changes', async () => {
  const research = createDesktopIncludedX(needs())
  await research.onState(signedIn({ entitlement: { ...paid, plan: 'free' } }))
  assert.deepEqual([asks, told()], [[], []])
  answer = async () => null
  await research.onState(signedIn())
  await research.onState(signedIn({ checking: true }))
  research.serverStarted()
  assert.deepEqual([asks.length, told()], [1, [{ access: null, offered: false }]])
  answer = async () => access
  await research.onState(signedIn({ entitlement: { ...paid, version: 2 } }))
  assert.deepEqual(told(), [{ access }])
})

test('a failing service is asked after 1, 2 and then every 5 minutes, whatever states come; at once for the person', async () => {
  const pages = createDesktopIncludedPages(needs())
  answer = () => Promise.reject(new Error('503'))
  await pages.onState(signedIn())
  for (let minute = 0; minute < 20; minute += 1) {
    await clock.pass(60_000)
    await pages.onState(signedIn())
  }
  assert.deepEqual(
    asks.map((time) => time / 60_000),
    [0, 1, 3, 8, 13, 18],
  )
  answer = async () => access
  pages.retryNow()
  await clock.pass(0)
  assert.deepEqual([asks.length, told()], [7, [{ access }]])
  pages.retryNow()
  assert.equal(asks.length, 7)
})

test('an answer for a sign-in that is gone is dropped, and the next one asked for', async () => {
  const pages = createDesktopIncludedPages(needs())
  const { promise, resolve } = Promise.withResolvers<ServiceAccess>()
  answer = () => promise
  const first = pages.onState(signedIn())
  const second = pages.onState(signedIn({ deviceId: 'd2' }))
  answer = async () => ({ ...access, token: 'second' })
  resolve(access)
  await Promise.all([first, second])
  assert.deepEqual(told(), [{ access: { ...access, token: 'second' } }])
  answer = () => Promise.reject(new Error('down'))
  await pages.onState(signedIn({ deviceId: 'd3' }))
  assert.deepEqual(told(), [{ access: null }], 'the server never keeps the previous sign-in’s token')
})
