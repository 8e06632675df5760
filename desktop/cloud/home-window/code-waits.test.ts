import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createCodeWaits } from './code-waits.ts'
import { connectionError } from './net-errors.ts'

const cloud = 'https://a.example:8443'
function made() {
  const clock = createMadeUpClock()
  return { clock, waits: createCodeWaits(clock) }
}

test('a page that never loads asks for fewer and fewer codes, however often the window looks', async () => {
  const { clock, waits } = made()
  let codes = 0
  for (let second = 0; second < 2_400; second += 1) {
    // The Cloud's health comes and goes, and the person presses now and then.
    waits.looked(cloud, second % 7 < 3 ? 'no' : 'yes')
    if (waits.until(cloud) === undefined) {
      codes += 1
      waits.asking(cloud)
      waits.failed(cloud, { page: true })
    }
    await clock.pass(1_000)
  }
  assert.ok(codes >= 6 && codes <= 16, String(codes))
  waits.loaded(cloud)
  waits.failed(cloud, { page: true })
  assert.equal(waits.until(cloud), clock.now() + 3_000, 'a page that loads begins anew')
})

test('a press asks at once, but never sooner than the floor, nor before the service allows', async () => {
  const { clock, waits } = made()
  waits.asking(cloud)
  for (const _ of [1, 2, 3]) waits.failed(cloud, { error: { status: 502 } })
  waits.pressed()
  assert.equal(waits.until(cloud), 3_000)
  await clock.pass(3_000)
  assert.equal(waits.until(cloud), undefined)

  waits.failed(cloud, { error: { status: 429, retryAfter: 7_200 } })
  waits.pressed()
  waits.looked(cloud, 'no')
  waits.looked(cloud, 'yes')
  assert.deepEqual([waits.until(cloud), waits.limited(cloud)], [603_000, true])
  waits.clear()
  assert.equal(waits.until(cloud), undefined)
})

test('nobody waits for hours because the clock was set back', async () => {
  const HOUR = 3_600_000
  let now = 5 * HOUR
  const waits = createCodeWaits({ now: () => now })
  waits.asking(cloud)
  waits.failed(cloud, { error: { status: 429 } })
  assert.ok(waits.until(cloud))
  now -= 2 * HOUR
  assert.deepEqual([waits.until(cloud), waits.limited(cloud)], [undefined, false])
})

test('the address is named once pages have failed to connect for a minute', async () => {
  const { clock, waits } = made()
  waits.failedLoad(cloud, -102)
  await clock.pass(59_000)
  waits.failedLoad(cloud, -102)
  assert.equal(waits.unreachedHost(cloud), undefined)
  await clock.pass(1_000)
  waits.failedLoad(cloud, -106)
  assert.equal(waits.unreachedHost(cloud), undefined, 'no network at all is no blocked address')
  waits.failedLoad(cloud, -202)
  assert.equal(waits.unreachedHost(cloud), 'a.example:8443')
  const not = [-106, -21, -3, -2, -300, 0]
  assert.deepEqual(not.filter(connectionError), [])
})
