import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import type { Child } from '../../../platform/children.ts'
import { createEmitter } from '../../../platform/emitter.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { createServerSupervisor, type ServerStartResult, type ServerSupervisorNeeds } from './server-supervisor.ts'

const LONG = 300_000
let clock: ReturnType<typeof createMadeUpClock>
let events: string[]
let home: boolean
let nextStart: () => Promise<ServerStartResult>

type TestChild = Child & { exit(): void }
const child = (): TestChild => {
  const { on, emit } = createEmitter<{ exit: number }>()
  return { on, exit: () => emit('exit', 0) } as unknown as TestChild
}

const supervise = (more: Partial<ServerSupervisorNeeds> = {}) => {
  const supervisor = createServerSupervisor({
    restart: () => {
      events.push('restart')
      return nextStart()
    },
    stop: async () => true,
    onReady: () => events.push('ready'),
    onUnavailable: () => events.push('unavailable'),
    onExhausted: () => events.push('exhausted'),
    keepTrying: () => home,
    clock,
    ...more,
  })
  let latest = child()
  const start = () => {
    latest = child()
    supervisor.watch(latest)
    return latest
  }
  nextStart = async () => ({ proc: start() })
  return { ...supervisor, start, latest: () => latest }
}
const seen = () => events.splice(0).join(' ')

beforeEach(() => {
  clock = createMadeUpClock()
  events = []
  home = false
})

test('a crashed server comes back after 1, 2 and 4 s, then recovery gives up', async () => {
  const supervisor = supervise()
  supervisor.ready(supervisor.start())
  assert.equal(seen(), 'ready')
  for (const delay of [1_000, 2_000, 4_000]) {
    const before = supervisor.latest()
    before.exit()
    assert.ok(!supervisor.isCurrent(before))
    assert.equal(seen(), 'unavailable')
    await clock.pass(delay - 1)
    assert.equal(seen(), '')
    await clock.pass(1)
    assert.equal(seen(), 'restart ready')
  }
  supervisor.latest().exit()
  await clock.pass(LONG * 2)
  assert.equal(seen(), 'unavailable exhausted')
})

test('one that is replaced has its successor at once, and has not crashed', async () => {
  const supervisor = supervise({
    async stop(child) {
      ;(child as TestChild).exit()
      return true
    },
  })
  supervisor.ready(supervisor.start())
  for (let count = 0; count < 5; count += 1) {
    await supervisor.replace(supervisor.latest())
    await clock.pass(0)
  }
  assert.match(seen(), /^ready( unavailable restart ready){5}$/)
})

test('a first start that found no port at all is tried again until there is one', async () => {
  let taken = true
  const supervisor = supervise({ portsTaken: () => taken })
  supervisor.startLater(async () => !taken && supervisor.ready(supervisor.start()))
  await clock.pass(LONG)
  assert.equal(seen(), '')
  taken = false
  await clock.pass(2_000)
  assert.equal(seen(), 'ready')
})

test('only a minute of service gives a crash all quick tries again', async () => {
  const supervisor = supervise()
  supervisor.ready(supervisor.start())
  const crashAfter = async (uptime: number) => {
    await clock.pass(uptime)
    supervisor.latest().exit()
    const [delay] = clock.waits()
    await clock.pass(delay ?? 0)
    return delay
  }
  assert.deepEqual(
    [await crashAfter(0), await crashAfter(59_999), await crashAfter(60_000), await crashAfter(1)],
    [1_000, 2_000, 1_000, 2_000],
  )
})

test('an always-on home waits long instead of giving up, also beside a child that won’t stop', async () => {
  home = true
  const supervisor = supervise()
  let stuck: TestChild | undefined
  const first = supervisor.start()
  supervisor.ready(first)
  nextStart = async () => {
    stuck = supervisor.start()
    return { proc: null, reason: 'stuck-child', abort: true }
  }
  first.exit()
  await clock.pass(1_000)
  assert.equal(seen(), 'ready unavailable restart')
  await clock.pass(LONG)
  assert.equal(seen(), '', 'nothing starts beside it')
  assert.deepEqual(clock.waits(), [LONG])
  stuck?.exit()
  nextStart = async () => ({ proc: supervisor.start() })
  await clock.pass(LONG)
  assert.equal(seen(), 'unavailable restart ready')

  home = false
  supervise().startLater(async () => assert.fail('off the always-on home nothing is tried again'))
  await clock.pass(LONG)
})

test('a first start that never got ready is tried again until a child is ready', async () => {
  home = true
  const supervisor = supervise()
  let ready = false
  const start = async () => {
    events.push('start')
    return ready && supervisor.ready(supervisor.start())
  }
  assert.ok(supervisor.startLater(start))
  assert.ok(!supervisor.startLater(start), 'one wait at a time')
  const halfStarted = supervisor.start()
  await clock.pass(LONG)
  assert.equal(seen(), '')
  halfStarted.exit()
  await clock.pass(LONG)
  ready = true
  await clock.pass(LONG)
  assert.equal(seen(), 'unavailable start start ready')
  assert.deepEqual(clock.waits(), [])
})

test('a failed start uses up one try; one that leaves a stuck child ends recovery', async () => {
  const lines: string[] = []
  const supervisor = supervise({ log: (line) => lines.push(line) })
  const first = supervisor.start()
  supervisor.ready(first)
  const starts: (() => Promise<ServerStartResult>)[] = [
    async () => ({ proc: null, reason: 'exited' }),
    () => Promise.reject(new Error('no lease')),
    async () => ({ proc: null, abort: true }),
  ]
  nextStart = () => (starts.shift() ?? assert.fail)()
  first.exit()
  await clock.pass(LONG)
  assert.equal(seen(), 'ready unavailable restart restart restart exhausted')
  assert.deepEqual(lines, [
    'server recovery attempt 1/3 in 1000ms',
    'server recovery attempt 2/3 in 2000ms',
    'server recovery failed: no lease',
    'server recovery attempt 3/3 in 4000ms',
  ])
})

test('a hold stops recovery for good; an old child’s exit means nothing', async () => {
  const supervisor = supervise()
  const first = supervisor.start()
  supervisor.ready(first)
  first.exit()
  supervisor.pause()
  supervisor.resume()
  await clock.pass(LONG)
  assert.equal(seen(), 'ready unavailable')
  const second = supervisor.start()
  supervisor.ready(second)
  first.exit()
  assert.ok(supervisor.isCurrent(second))
  assert.throws(() => supervisor.watch(child()), /Cannot replace an owned server child/)
  supervisor.pause()
  second.exit()
  await clock.pass(LONG)
  assert.equal(seen(), 'ready unavailable')
})

test('quitting stops the one child once, a pending one too, and nothing starts after it', async () => {
  const stops: Child[] = []
  const supervisor = supervise({ stop: async (proc) => stops.push(proc) > 0 })
  const first = supervisor.start()
  supervisor.ready(first)
  first.exit()
  let pending: TestChild | undefined
  const { promise, resolve } = Promise.withResolvers<ServerStartResult>()
  nextStart = () => {
    pending = supervisor.start()
    return promise
  }
  await clock.pass(1_000)
  const ended = supervisor.shutdown()
  assert.equal(supervisor.shutdown(), ended)
  assert.equal(await ended, true)
  resolve({ proc: pending ?? null })
  await settle()
  assert.deepEqual(stops, [pending])
  assert.equal(seen(), 'ready unavailable restart')
  assert.throws(() => supervisor.watch(child()), /Cannot replace/)
  pending?.exit()
  await clock.pass(LONG)
  assert.deepEqual(clock.waits(), [])
})
