import assert from 'node:assert/strict'
import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { PassThrough } from 'node:stream'
import { test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import type { EnvironmentEntry } from '../../ground/saved-places/environments.ts'
import { createSshTunnels, type TunnelsView } from './ssh-tunnels.ts'

const ssh = { target: 'garage', localPort: 47_100, remotePort: 8799, folder: 'zelk' }
const entry = (more: Partial<typeof ssh & { sshPort: number }> = {}, name = 'Garage'): EnvironmentEntry => ({
  ...{ id: 'garage', kind: 'remote', name, origin: 'http://127.0.0.1:47100' },
  ssh: { ...ssh, ...more },
})
const office: EnvironmentEntry = { id: 'office', kind: 'remote', name: 'Office', origin: 'https://office.example' }

/** What ssh says once it has signed in. */
const listens = 'debug1: Local forwarding listening on path /private/47100.'

class MadeUpSsh extends EventEmitter {
  readonly stderr = new PassThrough()
  killed = false
  kill() {
    this.killed = true
    return true
  }
  async says(...lines: string[]) {
    this.stderr.write(lines.map((line) => `${line}\r\n`).join(''))
    await settle()
  }
  async ends(...lines: string[]) {
    await this.says(...lines)
    this.emit('close', 255)
    await settle()
  }
}

function madeUp() {
  const clock = createMadeUpClock()
  const started: MadeUpSsh[] = []
  const seen: TunnelsView[] = []
  const asked: string[] = []
  let answers: Response | undefined
  let [unwritable, taken] = [false, false]
  const tunnels = createSshTunnels({
    client: {
      forward() {
        if (unwritable) throw new Error('the disk is full')
        const child = new MadeUpSsh()
        started.push(child)
        return child as unknown as ChildProcess
      },
    },
    openEnd: (port) => (taken ? undefined : { socket: () => `/private/${port}`, close() {} }),
    async fetch(url) {
      asked.push(url)
      if (!answers) throw new TypeError('fetch failed')
      return answers.clone()
    },
    onChange: (view) => seen.push(view),
    clock,
    log() {},
  })
  return {
    tunnels,
    clock,
    started,
    seen,
    asked,
    latest: () => started.at(-1) as MadeUpSsh,
    state: () => tunnels.view().garage,
    answer(response?: Response) {
      answers = response
    },
    takePort(by: boolean) {
      taken = by
    },
    fillDisk(full: boolean) {
      unwritable = full
    },
  }
}
const server = () => Response.json({ app: 'marlzelk' })

test('a tunnel is up once ssh has the port and the server answers, and stays so while it does', async () => {
  const { tunnels, clock, latest, asked, state, answer } = madeUp()
  answer(server())
  tunnels.sync([entry(), office])
  assert.deepEqual(tunnels.view(), { garage: { state: 'connecting' } })
  const ready = tunnels.ready('garage')
  await clock.pass(10_000)
  assert.deepEqual([asked, state()], [[], { state: 'connecting' }])
  await latest().says(listens)
  assert.deepEqual([await ready, state(), asked], [true, { state: 'up' }, ['http://127.0.0.1:47100/api/health']])

  answer(Response.json({ app: 'another' }))
  await clock.pass(15_000)
  assert.deepEqual(state(), { state: 'up' }, 'a server that starts may take 20 s')
  await clock.pass(15_000)
  assert.deepEqual(state(), { state: 'noServer' })
  answer(server())
  await clock.pass(15_000)
  assert.deepEqual(state(), { state: 'up' })
})

test('a server that doesn’t answer in 20 s isn’t there, counted from when ssh had the port', async () => {
  const { tunnels, clock, latest, state } = madeUp()
  tunnels.sync([entry()])
  await clock.pass(14_000)
  await latest().says(listens)
  await clock.pass(20_000)
  assert.deepEqual(state(), { state: 'connecting' })
  await clock.pass(500)
  assert.deepEqual(state(), { state: 'noServer' })
})

test('another program that has the port is never asked, and a forward of the person’s own is none of ours', async () => {
  const { tunnels, clock, started, latest, asked, state, answer, takePort } = madeUp()
  answer(server())
  takePort(true)
  tunnels.sync([entry()])
  assert.deepEqual([state(), asked, started], [{ state: 'down', problem: 'port' }, [], []])
  takePort(false)
  await clock.pass(2_000)
  await latest().says('unix_listener: cannot bind to path /mine: Address already in use', listens)
  assert.deepEqual(state(), { state: 'up' })

  tunnels.reconnect('garage')
  await latest().says('unix_listener: cannot bind to path /private/47100: No such file or directory')
  assert.deepEqual([state(), latest().killed], [{ state: 'down', problem: 'other' }, true])
})

test('a dropped tunnel is tried again, at ever longer intervals, and is down until the server answers', async () => {
  const { tunnels, clock, started, latest, state, seen, answer } = madeUp()
  tunnels.sync([entry()])
  for (const wait of [2_000, 5_000, 15_000, 30_000, 60_000, 60_000]) {
    await latest().ends('debug1: Connection refused by nobody', 'connect: No route to host')
    assert.deepEqual(state(), { state: 'down', problem: 'unreachable' })
    const before = started.length
    await clock.pass(wait - 1)
    assert.equal(started.length, before, `not before ${wait}`)
    await clock.pass(1)
    assert.equal(started.length, before + 1)
  }
  assert.equal(seen.length, 2, 'nothing of that is news')
  answer(server())
  await latest().says(listens)
  assert.deepEqual(state(), { state: 'up' })

  await clock.pass(60_001)
  await latest().ends()
  assert.deepEqual(state(), { state: 'down', problem: 'other' })
  const before = started.length
  await clock.pass(2_000)
  assert.equal(started.length, before + 1, 'it had lasted')

  const old = latest()
  assert.deepEqual([tunnels.reconnect('garage'), tunnels.reconnect('office')], [true, false])
  assert.deepEqual([state(), old.killed], [{ state: 'connecting' }, true])
  await old.ends('Permission denied')
  assert.deepEqual(state(), { state: 'connecting' }, 'an earlier connection has no say')
})

test('whoever goes to a server that was away gets there as soon as it is back, not with the next try', async () => {
  const { tunnels, clock, started, latest, state, answer } = madeUp()
  tunnels.sync([entry()])
  for (const wait of [2_000, 5_000, 15_000, 30_000]) {
    await latest().ends('connect: No route to host')
    await clock.pass(wait)
  }
  await latest().ends('connect: No route to host')
  const before = started.length
  const first = tunnels.ready('garage', 10_000)
  assert.equal(started.length, before + 1)
  await latest().ends('connect: No route to host')
  await clock.pass(2_000)
  await latest().says(listens)
  await clock.pass(8_000)
  assert.deepEqual([started.length, await first], [before + 2, false])

  await clock.pass(15_000)
  assert.deepEqual(state(), { state: 'noServer' })
  answer(server())
  assert.equal(await tunnels.ready('garage', 1_000), true)
})

test('a full disk keeps no tunnel closed for good', async () => {
  const { tunnels, clock, latest, state, answer, fillDisk } = madeUp()
  answer(server())
  fillDisk(true)
  tunnels.sync([entry()])
  assert.deepEqual(state(), { state: 'down', problem: 'other' })
  fillDisk(false)
  await clock.pass(2_000)
  await latest().says(listens)
  assert.deepEqual(state(), { state: 'up' })
})

test('tunnels follow the saved places, and one that is about to be saved waits for its own', async () => {
  const { tunnels, clock, started } = madeUp()
  tunnels.ensure('garage', ssh)
  tunnels.sync([])
  tunnels.sync([entry()])
  tunnels.sync([entry({}, 'Another name')])
  assert.equal(started.length, 1)
  const waits = tunnels.ready('garage')
  tunnels.sync([entry({ sshPort: 2222 })])
  assert.deepEqual([started.length, started[0]?.killed, await waits], [2, true, false])

  const late = tunnels.ready('garage', 1_000)
  await clock.pass(1_000)
  assert.deepEqual([await late, await tunnels.ready('office')], [false, false])
  tunnels.sync([])
  assert.deepEqual([tunnels.view(), started[1]?.killed], [{}, true])
  tunnels.ensure('garage', ssh)
  tunnels.stopAll()
  assert.deepEqual([tunnels.view(), clock.waits()], [{}, []])
})
