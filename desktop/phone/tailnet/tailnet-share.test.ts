import assert from 'node:assert/strict'
import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Child } from '../../../platform/children.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import type { LeftProgram } from '../../this-computer/left-program.ts'
import type { WayIn } from '../companion/settings.ts'
import { createTailnetShare } from './tailnet-share.ts'
import type { TailscaleCheck } from './tailscale-check.ts'

const NAME = 'desk.tail1.ts.net'
const ready = (https: boolean): TailscaleCheck => ({
  ...{ state: 'ready', name: NAME, addresses: ['100.64.0.1'], https, cli: '/tailscale' },
})
const off: WayIn = { on: false, since: null }
const wanted: WayIn = { on: true, since: 5, name: NAME, computers: true }

/** A made-up Tailscale and server around the real share. Its `serve` gets its port unless `takes` says otherwise. */
function begin(t: TestContext, given: { check?: TailscaleCheck; served?: number[]; takes?: 'port' | 'nothing' } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tailnet-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const marker = join(folder, 'tailnet-serve.marker')
  const clock = createMadeUpClock()
  const programs: (ChildProcess & { args: string; ended?: string; end(how?: string): void })[] = []
  const now = {
    check: ready(true) as TailscaleCheck,
    route: wanted,
    allowed: true,
    server: undefined as { child: Child; port: number } | undefined,
    served: [] as number[],
    takes: 'port',
    checks: 0,
    left: undefined as LeftProgram | undefined,
    ...given,
  }
  const told: unknown[] = []
  const log: string[] = []
  const share = createTailnetShare({
    route: () => now.route,
    server: () => now.server,
    allowed: () => now.allowed,
    async check() {
      now.checks += 1
      return now.check
    },
    serve: {
      marker,
      start(_, args) {
        const program = Object.assign(new EventEmitter(), {
          ...{ pid: 100 + programs.length, args: args.join(' '), ended: undefined as string | undefined },
          end(how = 'itself') {
            program.ended ??= how
            program.emit('close')
          },
          kill: (signal: string) => program.end(signal),
        })
        programs.push(program as never)
        return program as never
      },
      async serveStatus() {
        const running = programs.filter(({ ended }) => !ended && now.takes === 'port')
        const ports = [...now.served, ...running.map(({ args }) => /--https=(\d+)/.exec(args)?.[1] ?? '')]
        return JSON.stringify({ TCP: Object.fromEntries(ports.map((port) => [port, {}])) })
      },
      async endLeft(left) {
        now.left = left
        return true
      },
    },
    changed() {},
    clock,
    log: (line) => log.push(line),
  })
  /** A server that answers at once, unless it is silent. */
  function serverStarts(port = 8799, origin: (share: { name: string; served?: string }) => string | null = answers) {
    const child = {
      post(message: { share: { name: string; served?: string } | null }) {
        told.push(message.share)
        const answer = { type: 'marlzelk:tailnet-share-state', origin: message.share && origin(message.share) }
        queueMicrotask(() => share.receive(child, answer))
      },
    } as unknown as Child
    now.server = { child, port }
    return settled(share.apply())
  }
  /** Lets it come to rest. */
  async function settled<State>(work: Promise<State>) {
    await clock.pass(2_500)
    return work
  }
  function answers({ name, served }: { name: string; served?: string }) {
    return served ?? `http://${name}:${now.server?.port}`
  }
  return { share, now, told, log, programs, marker, clock, serverStarts, settled }
}

test('Tailscale answers with https for this computer’s server, and no longer than the app runs', async (t) => {
  const { share, told, programs, marker, serverStarts } = begin(t)
  const origin = `https://${NAME}`
  assert.deepEqual(await serverStarts(18799), { on: true, origin, https: true, problem: null })
  assert.deepEqual(
    programs.map(({ args }) => args),
    ['serve --https=443 http://127.0.0.1:18799'],
  )
  assert.deepEqual(told, [{ name: NAME, served: origin }])
  assert.deepEqual(JSON.parse(readFileSync(marker, 'utf8')), { pid: 100, port: 18799 })
  await share.stop()
  assert.equal(programs[0]?.ended, 'SIGTERM')
  assert.ok(!existsSync(marker))
})

test('what the person serves themselves keeps its port', async (t) => {
  const { told, programs, marker, serverStarts } = begin(t, { served: [443] })
  const served = `https://${NAME}:8443`
  assert.equal((await serverStarts()).origin, served)
  assert.equal(programs[0]?.args, 'serve --https=8443 http://127.0.0.1:8799')
  assert.deepEqual(told, [{ name: NAME, served, addresses: 'interface' }])
  assert.equal(JSON.parse(readFileSync(marker, 'utf8')).httpsPort, 8443)
})

test('without https to be had, the server listens itself', async (t) => {
  const cases: readonly (readonly [string, Parameters<typeof begin>[1], string | undefined])[] = [
    ['no certificates', { check: ready(false) }, undefined],
    ['all ports taken', { served: [443, 8443, 10_000] }, undefined],
    ['it waits for certificates', { takes: 'nothing' }, 'SIGTERM'],
  ]
  for (const [name, given, ended] of cases)
    await t.test(name, async (t) => {
      const { told, programs, marker, serverStarts } = begin(t, given)
      const state = { on: true, origin: `http://${NAME}:8799`, https: false, problem: null }
      const came = await serverStarts()
      assert.deepEqual([came, told], [state, [{ name: NAME }]])
      assert.equal(programs[0]?.ended, ended)
      assert.ok(!existsSync(marker))
    })
})

test('https that ended by itself comes back once the person asks for it, not before', async (t) => {
  const { share, told, programs, clock, settled, serverStarts } = begin(t)
  await serverStarts()
  programs[0]?.end()
  await clock.pass(600_000)
  assert.deepEqual([share.state().https, told.at(-1), programs.length], [false, { name: NAME }, 1])
  await settled(share.apply())
  assert.deepEqual([share.state().https, programs.length], [true, 2])
})

test('it follows the server’s port and the person’s switch', async (t) => {
  const { share, now, told, programs, settled, serverStarts } = begin(t)
  now.route = { on: true, since: 5, name: NAME }
  assert.equal((await serverStarts()).on, false)
  assert.deepEqual([now.checks, told], [0, []])
  now.route = wanted
  await settled(share.apply())
  await serverStarts(18799)
  assert.deepEqual([programs[0]?.ended, programs[1]?.args.endsWith(':18799')], ['SIGTERM', true])
  now.route = off
  assert.equal((await settled(share.apply())).on, false)
  assert.deepEqual([programs[1]?.ended, told.at(-1)], ['SIGTERM', null])
})

test('an organization can forbid it at any time, and until it was heard it does', async (t) => {
  const { share, now, told, programs, settled, serverStarts } = begin(t)
  now.allowed = false
  await serverStarts()
  await share.recheck()
  assert.deepEqual([share.state().on, now.checks, told], [false, 0, []])
  now.allowed = true
  assert.equal((await settled(share.recheck())).https, true)
  now.allowed = false
  await settled(share.recheck())
  assert.deepEqual([share.state().on, programs[0]?.ended, told.at(-1)], [false, 'SIGTERM', null])
})

test('with Tailscale off, a known name is enough for the server to be there once it runs', async (t) => {
  const { share, now, told, settled, serverStarts } = begin(t, { check: { state: 'not-running' } })
  const off = { on: true, origin: null, https: false }
  assert.deepEqual(await serverStarts(8799, () => null), { ...off, problem: 'not-running' })
  assert.deepEqual(told, [{ name: NAME }])
  const origin = `http://${NAME}:8799`
  const child = now.server?.child as Child
  assert.ok(!share.receive(child, { type: 'marlzelk:else', origin }))
  assert.ok(share.receive(child, { type: 'marlzelk:tailnet-share-state', origin }))
  assert.deepEqual(share.state(), { ...off, origin, problem: null })

  now.route = { ...wanted, name: null }
  now.check = { state: 'signed-out' }
  assert.deepEqual(await settled(share.apply()), { ...off, problem: 'signed-out' })
  assert.equal(told.at(-1), null)
})

test('an app that ends while Tailscale still begins leaves nothing behind', async (t) => {
  const { share, now, told, programs, clock } = begin(t)
  now.server = { child: { post: () => told.push('told') } as unknown as Child, port: 8799 }
  const applied = share.apply()
  await settle()
  assert.equal(programs.length, 1)
  void share.stop()
  assert.equal(programs[0]?.ended, 'SIGTERM')
  await clock.pass(5_000)
  await applied
  assert.deepEqual([told, programs.length], [[], 1])
})

test('what a killed app left behind is ended, also when nothing is shared any more', async (t) => {
  const { now, log, marker, serverStarts } = begin(t)
  now.route = off
  writeFileSync(marker, JSON.stringify({ pid: 77, port: 8799, httpsPort: 8443 }))
  await serverStarts()
  assert.deepEqual(now.left, { pid: 77, command: 'serve --https=8443 http://127.0.0.1:8799' })
  assert.match(log.join(), /an earlier run left behind/)
  assert.ok(!existsSync(marker))
})
