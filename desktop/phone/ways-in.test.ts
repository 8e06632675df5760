import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PairedDevice } from './companion/paired-devices.ts'
import type { Route } from './companion/settings.ts'
import { createSettingsFile } from './companion/settings-file.ts'
import { restingState } from './companion/state.ts'
import type { TailscaleCheck } from './tailnet/tailscale-check.ts'
import { createWaysIn, type WaysIn } from './ways-in.ts'

const name = 'desk.tail1.ts.net'
const ready: TailscaleCheck = { state: 'ready', name, addresses: [], https: true, cli: null }

/** A phone link whose ways in are saved as they are told; `did` lists what follows a click. */
function begin() {
  let saved: unknown = {}
  const now = {
    devices: [] as PairedDevice[],
    check: async (): Promise<TailscaleCheck> => ready,
    did: [] as string[],
  }
  const settings = createSettingsFile({
    file: {
      read: () => saved,
      write(value) {
        saved = value
      },
    },
    remove: assert.fail,
    inUse: () => assert.fail(),
    now: () => 5,
    log: assert.fail,
  })
  const did = (what: string) => async () => void now.did.push(what)
  const ways = createWaysIn({
    saved: settings,
    state: async () => restingState(settings.read(), now.devices),
    turn: settings.turn,
    wake: did('wake'),
    changed: (way, on) => did(`${way} ${on}`)(),
    check() {
      now.did.push('check')
      return now.check()
    },
    applyShare: did('share'),
  })
  return { ways, now, settings, tailscale: () => settings.read().routes.tailscale }
}

test('each switch of Tailscale’s does what it says, and asks Tailscale only when it must', async () => {
  const off = { on: false, since: null }
  const own = { on: true, since: 5, name }
  const others = { ...own, computers: true }
  /** Nobody but the switch for other computers turned it on. */
  const marked = { ...others, forShare: true }
  const { name: _, forShare, ...unmarked } = marked
  const phones = (on: boolean) => (ways: WaysIn) => ways.turn('tailscale', on)
  const computers = (on: boolean) => (ways: WaysIn) => ways.turnComputers(on)
  const look = (ways: WaysIn) => ways.checkAgain()
  const cases: readonly (readonly [string, object, (ways: WaysIn) => unknown, object, string, number?])[] = [
    ['on', off, phones(true), own, 'check share wake'],
    ['off', others, phones(false), off, 'share'],
    ['the person takes it over', marked, phones(true), others, 'check share wake'],
    ['computers, from nothing', off, computers(true), marked, 'check share'],
    ['computers, by the person’s way', own, computers(true), others, 'share'],
    ['no computers', others, computers(false), own, 'share'],
    ['no computers, and nobody else', marked, computers(false), off, 'share'],
    ['no computers, but a phone', marked, computers(false), { ...own, forShare }, 'share', 1],
    ['nothing to turn off', off, computers(false), off, ''],
    ['look again', { ...unmarked, name: null }, look, others, 'check share'],
    ['nothing to look at', off, look, off, ''],
  ]
  for (const [about, before, click, after, did, devices = 0] of cases) {
    const { ways, now, settings, tailscale } = begin()
    const { on, ...change } = before as { on: boolean }
    settings.turn('tailscale', on, change)
    now.devices = Array(devices).fill({})
    await click(ways)
    assert.deepEqual([tailscale(), now.did.join(' ')], [after, did], about)
  }
})

test('what keeps Tailscale from working is told, and changes nothing', async () => {
  const { ways, now, tailscale } = begin()
  now.check = async () => ({ state: 'signed-out' })
  assert.equal((await ways.turn('tailscale', true)).tailscaleProblem, 'signed-out')
  assert.equal((await ways.turnComputers(true)).tailscaleProblem, 'signed-out')
  assert.deepEqual([tailscale().on, now.did], [false, ['check', 'check']])
})

test('the last click wins, however long Tailscale takes to answer', async () => {
  const { ways, now, tailscale } = begin()
  async function whileAsked(...clicks: readonly (() => Promise<unknown>)[]) {
    const answer = Promise.withResolvers<TailscaleCheck>()
    now.check = () => answer.promise
    const clicked = clicks.map((click) => click())
    answer.resolve(ready)
    await Promise.all(clicked)
  }
  const phones = (on: boolean) => () => ways.turn('tailscale', on)
  const computers = (on: boolean) => () => ways.turnComputers(on)
  await whileAsked(phones(true), computers(true), phones(false))
  assert.equal(tailscale().on, false)
  // Phones are turned off altogether.
  await whileAsked(phones(true), computers(true), async () => ways.calledOff())
  assert.equal(tailscale().on, false)
  await whileAsked(computers(true), phones(true))
  assert.deepEqual(tailscale(), { on: true, since: 5, name, computers: true })
})

test('the other ways in wake the phone link, and a name that is none does nothing', async () => {
  const { ways, now, settings } = begin()
  await ways.turn('relay', true)
  await ways.turn('https', false)
  await ways.turn('constructor', true)
  assert.deepEqual(now.did, ['relay true', 'wake', 'https false'])
  const on = (way: Route) => settings.read().routes[way].on
  assert.deepEqual([on('relay'), on('https')], [true, false])
})
