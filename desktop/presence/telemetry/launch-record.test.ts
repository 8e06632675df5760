import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createLaunchRecord } from './launch-record.ts'
import { createLaunchTimes } from './launch-times.ts'

function launch(answers: readonly unknown[]) {
  const clock = createMadeUpClock()
  const seen: number[] = []
  const parts: object[] = []
  const ends: number[] = []
  const work = { counts: () => ({ children: [], net: {} }), end: () => void ends.push(clock.now()) }
  const times = createLaunchTimes({ now: clock.now, work })
  const record = createLaunchRecord({
    ...{ times, launchId: 'l1', appVersion: '0.1.0', hidden: true, clock },
    async send(part) {
      seen.push(clock.now())
      parts.push(structuredClone(part))
      const answer = answers[seen.length - 1]
      if (answer instanceof Error) throw answer
      return answer
    },
  })
  return { clock, times, record, seen, parts, ended: () => ends.length }
}

test('a start’s record has the first time of each step, and is handed over once the window shows', async () => {
  const { clock, times, record, seen, parts, ended } = launch([{ complete: true }])
  const end = times.begin('lease')
  await clock.pass(180.4)
  times.mark('ready')
  end()
  await clock.pass(700)
  times.mark('ready')
  end()
  record.startIsOver()
  record.startIsOver()
  await clock.pass(200_000)
  record.startIsOver()
  await clock.pass(200_000)
  const [part] = parts as [{ marks: object; spans: object }]
  assert.deepEqual([part.marks, part.spans], [{ ready: 180 }, { lease: 180 }])
  assert.deepEqual([seen, ended()], [[2_880.4], 1])
})

test('a server that isn’t there yet is tried a few times, and then let be', async () => {
  const later = launch([new Error('not running'), { complete: false }, { complete: true }])
  later.record.startIsOver()
  await later.clock.pass(300_000)
  assert.deepEqual([later.seen, later.ended()], [[2_000, 12_000, 42_000], 1])

  const never = launch([])
  never.record.startIsOver()
  await never.clock.pass(300_000)
  assert.deepEqual([never.seen, never.ended(), never.clock.waits()], [[2_000, 12_000, 42_000], 1, []])
})
