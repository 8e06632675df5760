import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { openComputerSettings } from './open-computer-settings.ts'
import { createPlaceSwitch, PAGE_SETTLE_MS, type PlaceSwitch, pageSettled } from './place-switch.ts'

function start(loading: () => Promise<unknown> | undefined = () => undefined) {
  const seen: unknown[] = []
  const clock = createMadeUpClock()
  let kept = 'studio'
  const places: PlaceSwitch<string> = createPlaceSwitch({
    changed: () => seen.push(places.target()),
    stop() {
      seen.push('stop')
      throw new Error('nothing to stop')
    },
    kept: () => kept,
    pageSettled: loading,
    clock,
    log() {},
  })
  const keep = (place: string) => {
    kept = place
  }
  /** A click whose work ends when told. */
  const click = (id: string) => {
    const { promise, resolve, reject } = Promise.withResolvers<string>()
    let stale = () => false
    const answer = places.ask(id, (told) => {
      stale = told
      return promise
    })
    return { answer, finish: resolve, fail: reject, stale: () => stale() }
  }
  return { ...places, clock, keep, click, seen: () => seen.splice(0) }
}

test('the place clicked last is listed until it is open, whatever became of the clicks before', async () => {
  const { click, seen, target, replacing, before, keep, turn } = start()
  const first = click('a')
  assert.deepEqual([seen(), replacing(), before()], [['stop', { id: 'a' }], false, 'studio'])
  keep('nothing')
  const second = click('b')
  assert.deepEqual([seen(), replacing(), before()], [['stop', { id: 'b' }], true, 'studio'])
  assert.deepEqual([first.stale(), second.stale(), turn()], [true, false, 2])

  first.finish('a opened')
  assert.equal(await first.answer, 'a opened')
  assert.deepEqual([seen(), target()], [[], { id: 'b' }])

  second.fail(new Error('no b'))
  await assert.rejects(second.answer, /no b/)
  assert.deepEqual([seen(), replacing(), before()], [[undefined], false, undefined])
  click('c')
  assert.deepEqual([replacing(), before()], [false, 'nothing'])
})

test('only a place that opens is shown as being woken', () => {
  const { click, waking, seen } = start()
  waking(true)
  click('cloud')
  waking(true)
  waking(true)
  waking(false)
  assert.deepEqual(seen(), ['stop', { id: 'cloud' }, { id: 'cloud', waking: true }, { id: 'cloud' }])
})

test('a place stays listed while its page loads, for half a minute at most', async () => {
  const { shell } = createMemoryShell()
  const window = shell.windows.make({ title: '', box: { width: 1, height: 1 }, bridge: { script: '' } })
  const { click, target, clock } = start(() => pageSettled(window))
  const quick = click('a')
  const loaded = window.page.load('https://a.example')
  quick.finish('')
  await settle()
  await loaded
  await quick.answer
  assert.deepEqual([target(), clock.waits()], [undefined, []])

  const never = start(() => new Promise(() => {}))
  const slow = never.click('a')
  slow.finish('')
  await never.clock.pass(PAGE_SETTLE_MS - 1)
  assert.deepEqual(never.target(), { id: 'a' })
  await never.clock.pass(1)
  await slow.answer
  assert.equal(never.target(), undefined)
})

test('this computer’s settings open at the page asked for once it is on screen, and only there', async () => {
  setLocalOrigin('http://127.0.0.1:8799')
  for (const [url, name, sent] of [
    ['http://127.0.0.1:8799/', 'voice', [['app:open-settings', 'voice']]],
    ['http://127.0.0.1:8799/', '', []],
    ['http://127.0.0.1:8799/home', 'voice', []],
    ['https://cloud.example/', 'voice', []],
  ] as const) {
    const { shell, openPage, inside } = createMemoryShell()
    const page = await openPage('https://cloud.example/')
    await openComputerSettings({ window: () => shell.windows.holding(page), showLocal: () => page.load(url) }, name)
    assert.deepEqual(inside(page).received, sent)
  }
})
