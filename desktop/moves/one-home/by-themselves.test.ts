import assert from 'node:assert/strict'
import { test } from 'node:test'
import { HOUR, MINUTE, madeUpMove, missing, NOON } from '../../../test/support/made-up-move.ts'
import { createHomeByThemselves } from './by-themselves.ts'
import type { OneHomeJournal } from './journal.ts'

/** A computer whose bots moved under an older app, and what it does at a look. */
function movedBefore(more: Partial<OneHomeJournal> = {}) {
  const move = madeUpMove({
    phase: 'done',
    doneAt: NOON,
    version: '1.0.0',
    reported: 'laptop',
    lent: true,
    letGo: true,
    ...more,
  })
  let cameHome = 0
  const keepHere = async () => {
    cameHome += 1
  }
  const start = (needs = {}) => move.start({ auto: () => true, ...needs }, { ...createHomeByThemselves(), keepHere })
  return { ...move, start, cameHome: () => cameHome, choice: () => JSON.parse(move.files.keep.text()) }
}
const gap = missing({ items: [{ key: 'bot:scout', kind: 'bot', label: 'Scout' }] })

test('bots that an older app moved come home by themselves, once', async () => {
  const { start, choice, cameHome, log, now, files } = movedBefore()
  const home = start()
  await home.kick()
  assert.deepEqual(choice(), { v: 1, on: true, auto: true, at: now() })
  assert.ok(log.some((line) => line.includes('come home by themselves')))
  assert.equal(cameHome(), 1)

  files.keep.write({ v: 1, on: false })
  for (let launches = 0; launches < 3; launches += 1) await start().kick()
  assert.deepEqual(choice(), { v: 1, on: false })
})

test('nothing is decided while something could be lost by it, or anybody already has', async () => {
  const cases: [string, Partial<OneHomeJournal>, (ends: ReturnType<typeof movedBefore>['ends']) => unknown, object?][] =
    [
      ['not on this app', {}, () => {}, { auto: () => false }],
      ['the person’s own move', { stays: true }, () => {}],
      ['a move under way', { phase: 'check' }, () => {}],
      ['something stayed here', { left: [{ label: 'Film', error: 'Too big.' }] }, () => {}],
      ['not stopped', {}, (ends) => Object.assign(ends, { frozen: false })],
      ['stopped for another Cloud', {}, (ends) => Object.assign(ends.marker, { cloud: 'https://old.example' })],
      ['stopped for a server', {}, (ends) => Object.assign(ends.marker, { place: 'Attic' })],
      ['My Cloud lacks a bot', {}, (ends) => Object.assign(ends, { check: () => gap })],
      ['My Cloud never rests', {}, (ends) => Object.assign(ends, { status: () => 404 })],
      ['no word of the service', {}, (ends) => Object.assign(ends, { cloud: { ...ends.cloud, verified: false } })],
    ]
  for (const [name, journal, change, needs] of cases) {
    const { ends, start, choice } = movedBefore(journal)
    change(ends)
    await start(needs).kick()
    assert.equal(choice(), null, name)
  }
})

test('a look that can’t be made is made again later and later', async () => {
  const { ends, start, choice, clock, did } = movedBefore()
  const checks = () => did().filter((one) => one === 'check').length
  ends.check = () => {
    throw new Error('My Cloud did not answer.')
  }
  const home = start()
  await home.kick()
  for (const wait of [5 * MINUTE, 15 * MINUTE, HOUR]) {
    checks()
    await home.kick()
    await clock.pass(wait - 1)
    assert.equal(checks(), 0)
    await clock.pass(1)
    assert.equal(checks(), 1)
  }
  assert.equal(choice(), null)
})
