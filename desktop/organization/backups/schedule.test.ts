import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { refusal } from './refusals.ts'
import { createSchedule, type ScheduleState, type Scope } from './schedule.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const YES = { enabled: true, confirmation: 'BACK UP THIS WORKSPACE DAILY' }
const ana: Scope = { key: 'ana', generation: 1, adopts: (key) => key === 'ana, before' }
const saved = (more: object = {}) => ({ version: 2, scope: 'ana', nextBackupAt: 0, ...more })

/** A schedule with a made-up file, sign-in and clock around it. A backup takes an hour. */
function made(record: unknown = null, clock = createMadeUpClock()) {
  const states: ScheduleState[] = []
  const it = {
    clock,
    record,
    scope: ana as Scope | undefined,
    /** When each backup began. */
    runs: [] as number[],
    run: (_: AbortSignal): Promise<unknown> => new Promise<void>((done) => clock.after(HOUR, done)),
    read: async () => it.record,
    write: async (value: unknown): Promise<void> => {
      it.record = value
    },
    /** What was said of it, without what was said before. */
    words: () => states.splice(0).map(({ status, message }) => [status, message?.slice(0, 22)].join(' ').trim()),
  }
  const schedule = createSchedule({
    file: { read: () => it.read(), write: (value) => it.write(value) },
    scope: () => it.scope,
    run(signal) {
      it.runs.push(clock.now())
      return it.run(signal)
    },
    onState: (state) => states.push(state),
    clock,
  })
  return Object.assign(it, { schedule })
}

test('only the typed words turn daily backups on, the first is a day ahead, and days away make one overdue', async () => {
  const it = made()
  const { schedule, clock, runs } = it
  assert.deepEqual(await schedule.start(), { enabled: false, status: 'off' })
  for (const given of [{ enabled: true }, { ...YES, confirmation: 'yes' }, { ...YES, interval: 1 }, null])
    await assert.rejects(schedule.configure(given), /^Error: Confirm daily backup/)
  assert.deepEqual(clock.waits(), [])

  assert.deepEqual(await schedule.configure(YES), { enabled: true, status: 'waiting', nextBackupAt: DAY })
  await clock.pass(DAY - 1)
  assert.deepEqual(runs, [])
  await clock.pass(1 + HOUR)
  assert.deepEqual(schedule.state(), {
    ...{ enabled: true, status: 'waiting', nextBackupAt: 2 * DAY + HOUR },
    ...{ lastAttemptAt: DAY, lastBackupAt: DAY + HOUR },
  })
  schedule.close()
  assert.deepEqual(clock.waits(), [])

  await clock.pass(10 * DAY)
  const next = made(it.record, clock)
  void next.schedule.start()
  await clock.pass(DAY)
  assert.equal(next.runs.length, 1)
})

test('a backup that fails is tried again an hour after its end, and its own words reach nobody', async () => {
  const cases: [unknown, string][] = [
    [new Error('https://storage/?signature=secret'), 'error The daily backup did n'],
    [refusal('busy'), 'paused Daily backup postponed'],
  ]
  for (const [error, says] of cases) {
    const it = made(saved())
    const { run } = it
    it.run = async (signal) => {
      assert.equal(Object(it.record).nextBackupAt, it.clock.now() + HOUR, 'a crash would bring the next one forward')
      await run(signal)
      throw error
    }
    void it.schedule.start()
    await it.clock.pass(HOUR)
    assert.equal(it.words().at(-1), says)
    for (let times = 0; times < 5; times += 1) it.schedule.changed()
    await it.clock.pass(HOUR - 1)
    assert.deepEqual(it.runs, [0])
    await it.clock.pass(1)
    assert.deepEqual(it.runs, [0, 2 * HOUR])
  }
})

test('a lost connection pauses it, and leaves the person a quarter of an hour once it is back; somebody else’s ends it', async () => {
  const it = made(saved({ scope: 'ana, before' }))
  it.scope = undefined
  await it.schedule.start()
  assert.deepEqual(it.words(), ['waiting', 'paused Daily backups will res'])
  it.scope = ana
  // The organization's state comes each minute.
  for (let minute = 0; minute < 14; minute += 1) {
    it.schedule.changed()
    await it.clock.pass(MINUTE)
  }
  assert.deepEqual([it.runs, Object(it.record).scope], [[], 'ana'])
  await it.clock.pass(MINUTE)
  assert.equal(it.runs.length, 1)
  // The person looks at another place meanwhile.
  it.scope = undefined
  it.schedule.changed()
  await it.clock.pass(HOUR)
  assert.equal(Object(it.record).lastBackupAt, it.clock.now())

  // Whoever signs in anew meanwhile has nothing go out in their name.
  it.scope = ana
  await it.clock.pass(DAY)
  assert.equal(it.runs.length, 2)
  it.scope = { ...ana, generation: 2 }
  await it.clock.pass(HOUR)
  assert.equal(it.words().at(-1), 'paused Daily backup postponed')
  it.scope = { ...ana, key: 'ben' }
  it.schedule.changed()
  await settle()
  assert.deepEqual([it.record, it.schedule.state(), it.clock.waits()], [null, { enabled: false, status: 'off' }, []])
})

test('whoever turns it off has the last word, also while one is made or still being saved', async () => {
  const it = made(saved())
  let stopped: AbortSignal | undefined
  const { run, write } = it
  it.run = (signal) => {
    stopped = signal
    return run(signal)
  }
  void it.schedule.start()
  await settle()
  await it.schedule.configure({ enabled: false })
  assert.equal(stopped?.aborted, true)
  await it.clock.pass(DAY)
  assert.deepEqual([it.record, it.schedule.state()], [null, { enabled: false, status: 'off' }])

  const saving = Promise.withResolvers<void>()
  it.write = async (value) => {
    if (value) await saving.promise
    await write(value)
  }
  const on = it.schedule.configure(YES)
  it.write = write
  saving.resolve()
  await it.schedule.configure({ enabled: false })
  assert.deepEqual(await on, it.schedule.state())

  await it.schedule.configure(YES)
  it.write = () => Promise.reject(new Error('no disk'))
  await assert.rejects(it.schedule.configure({ enabled: false }), /could not be cleared/)
  await assert.rejects(it.schedule.configure(YES), /^Error: Finish turning daily backups off/)
  assert.deepEqual([it.schedule.state().enabled, it.clock.waits()], [true, []])
})

test('a locked keyring costs nobody their schedule; what can never be read is turned off, and said once', async () => {
  const it = made(saved({ version: 1, password: 'old' }))
  const { read } = it
  it.read = () => Promise.reject(new Error('locked'))
  assert.equal((await it.schedule.start()).enabled, true)
  it.schedule.changed()
  assert.deepEqual(it.clock.waits(), [15_000])
  await it.clock.pass(45_000)
  assert.deepEqual([it.words(), it.clock.waits()], [['paused The saved daily backup'], [60_000]])
  it.read = read
  await it.clock.pass(60_000)
  assert.deepEqual([it.words().at(-1), it.runs], ['waiting', []])
  assert.equal(Object(it.record).password, undefined)
  await it.clock.pass(15 * MINUTE)
  assert.equal(it.runs.length, 1)

  const broken = made(saved({ nextBackupAt: -1 }))
  await broken.schedule.start()
  assert.deepEqual([broken.words(), broken.record], [['off The saved daily backup'], null])

  // The organization keeps no backups: it says so each minute.
  const ended = made(saved({ nextBackupAt: DAY }))
  await ended.schedule.start()
  ended.words()
  for (let times = 0; times < 3; times += 1) await ended.schedule.end()
  assert.deepEqual([ended.words(), ended.record], [['paused Turning daily backups', 'off'], null])
})
