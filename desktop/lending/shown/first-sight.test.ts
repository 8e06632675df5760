import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createFirstSight } from './first-sight.ts'

function open({ notes = true, panelAfter = Number.POSITIVE_INFINITY, hidden = true }) {
  const { shell, person, seen } = createMemoryShell({ without: notes ? [] : ['notes'] })
  const clock = createMadeUpClock()
  const firstWindow = Promise.withResolvers<void>()
  let revealed = 0
  let isLent = false
  const sight = createFirstSight({
    desk: shell.desk,
    isTraySeen: async () => clock.now() >= panelAfter,
    isHidden: () => hidden,
    windowMade: firstWindow.promise,
    showApp: () => {
      revealed += 1
    },
    clock,
  })
  void sight.possible().then(() => {
    isLent = true
  })
  return {
    ...{ sight, clock, person, firstWindow },
    isLent: () => isLent,
    revealed: () => revealed,
    notes: () => seen.notes.map(({ title }) => title),
  }
}

test('an app that starts out of sight lends nothing before the person can find out', async () => {
  const cases: [how: Parameters<typeof open>[0], at: [now: boolean, later: boolean]][] = [
    [{ hidden: false, notes: false }, [true, true]],
    [{ notes: false, panelAfter: 0 }, [true, true]],
    [{ notes: false, panelAfter: 8_000 }, [false, true]],
    [{ notes: true }, [false, true]],
    [{ notes: false }, [false, false]],
  ]
  for (const [how, at] of cases) {
    const { clock, isLent, firstWindow } = open(how)
    await clock.pass(0)
    const now = isLent()
    await clock.pass(10_000)
    assert.deepEqual([now, isLent()], at, JSON.stringify(how))
    firstWindow.resolve()
    await clock.pass(0)
    assert.equal(isLent(), true)
  }
})

test('where no panel shows the tray, one note says who can use this computer, and leads to the app', async () => {
  const { sight, clock, notes, person, revealed } = open({})
  for (const line of [undefined, 'My Cloud', 'My Cloud and Studio']) void sight.tell(line)
  assert.deepEqual(notes(), [])
  await clock.pass(10_000)
  void sight.tell('Studio')
  await clock.pass(10_000)
  assert.deepEqual(notes(), ['My Cloud and Studio'])
  await person.clickNote()
  assert.equal(revealed(), 1)

  const inTray = open({ panelAfter: 5_000 })
  void inTray.sight.tell('My Cloud')
  await inTray.clock.pass(20_000)
  assert.deepEqual(inTray.notes(), [])
})
