import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TailscaleCheck } from './tailnet/tailscale-check.ts'
import { createWaysIn, type TailscaleWay } from './ways-in.ts'

const name = 'desk.tail1.ts.net'
const ready: TailscaleCheck = { state: 'ready', name, addresses: [], https: true, cli: null }

/** A phone link whose ways in are saved as they are told; `did` lists what follows a click. */
function begin(tailscale: TailscaleWay = { on: false }) {
  const now = {
    tailscale,
    devices: [] as object[],
    check: async (): Promise<TailscaleCheck> => ready,
    did: [] as string[],
  }
  const did = (what: string) => async () => void now.did.push(what)
  const ways = createWaysIn({
    saved: {
      tailscale: () => now.tailscale,
      remember(way: 'relay' | 'https' | 'tailscale', on, more) {
        if (way !== 'tailscale') return now.did.push(`${way} ${on}`)
        now.tailscale = on ? { ...now.tailscale, ...more, on } : { on }
      },
      dismissNotice: (way) => now.did.push(`no notice of ${way}`),
    },
    isWay: (way): way is 'relay' | 'https' | 'tailscale' => ['relay', 'https', 'tailscale'].includes(way),
    state: async () => ({ devices: now.devices }),
    wake: did('wake'),
    changed: (way, on) => did(`${way} is ${on}`)(),
    check() {
      now.did.push('check')
      return now.check()
    },
    applyShare: did('share'),
  })
  return { ways, now }
}

test('each switch of Tailscale’s does what it says, and asks Tailscale only when it must', async () => {
  const own = { on: true, name, forShare: false }
  const marked = { on: true, name, forShare: true, computers: true }
  const off = { on: false }
  type Click = (ways: ReturnType<typeof begin>['ways']) => Promise<unknown>
  const computers =
    (on: boolean): Click =>
    ({ turnComputers }) =>
      turnComputers(on)
  const cases: readonly (readonly [string, TailscaleWay, Click, TailscaleWay, string, number?])[] = [
    ['on', off, ({ turnTailscale }) => turnTailscale(true), own, 'check share wake'],
    ['by its name', off, ({ turn }) => turn('tailscale', true), own, 'check share wake'],
    ['off', own, ({ turnTailscale }) => turnTailscale(false), off, 'share'],
    [
      'the person takes it over',
      marked,
      ({ turnTailscale }) => turnTailscale(true),
      { ...own, computers: true },
      'check share wake',
    ],
    ['computers, from nothing', off, computers(true), marked, 'check share'],
    ['computers, by the person’s way', own, computers(true), { ...own, computers: true }, 'share'],
    ['no computers', { ...own, computers: true }, computers(false), { ...own, computers: false }, 'share'],
    ['no computers, and nobody else', marked, computers(false), off, 'share'],
    ['no computers, but a phone', marked, computers(false), { ...marked, computers: false }, 'share', 1],
    ['nothing to turn off', off, computers(false), off, ''],
    ['look again', { ...own, name: null }, ({ checkAgain }) => checkAgain(), own, 'check share'],
    ['nothing to look at', off, ({ checkAgain }) => checkAgain(), off, ''],
  ]
  for (const [about, before, click, after, did, phones = 0] of cases) {
    const { ways, now } = begin(before)
    now.devices = Array(phones).fill({})
    await click(ways)
    assert.deepEqual([now.tailscale, now.did.join(' ')], [after, did], about)
  }
})

test('what keeps Tailscale from working is told, and changes nothing', async () => {
  const { ways, now } = begin()
  now.check = async () => ({ state: 'signed-out' })
  for (const click of [ways.turnTailscale, ways.turnComputers])
    assert.deepEqual(await click(true), { devices: [], tailscaleProblem: 'signed-out' })
  assert.deepEqual([now.tailscale, now.did], [{ on: false }, ['check', 'check']])
})

test('the last click wins, however long Tailscale takes to answer', async () => {
  const answer = Promise.withResolvers<TailscaleCheck>()
  const { ways, now } = begin()
  now.check = () => answer.promise
  const clicks = [ways.turnTailscale(true), ways.turnComputers(true), ways.turnTailscale(false)]
  answer.resolve(ready)
  await Promise.all(clicks)
  assert.deepEqual(now.tailscale, { on: false })

  const again = Promise.withResolvers<TailscaleCheck>()
  now.check = () => again.promise
  const both = [ways.turnComputers(true), ways.turnTailscale(true)]
  again.resolve(ready)
  await Promise.all(both)
  assert.deepEqual(now.tailscale, { on: true, name, computers: true, forShare: false })
})

test('the other ways in wake the phone link, and a name that is none does nothing', async () => {
  const { ways, now } = begin()
  await ways.turn('relay', true)
  await ways.turn('https', false)
  await ways.turn('constructor', true)
  await ways.dismissNotice('relay')
  await ways.dismissNotice('else')
  assert.deepEqual(now.did, [
    'relay true',
    'relay is true',
    'wake',
    'https false',
    'https is false',
    'no notice of relay',
  ])
})
