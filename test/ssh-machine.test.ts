import './support/app-turn.ts'
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { EnvironmentEntry } from '../desktop/ground/saved-places/environments.ts'
import { freeLoopbackPort } from '../desktop/places/ssh-servers/set-up/free-port.ts'
import type { InstallInput } from '../desktop/places/ssh-servers/set-up/install-input.ts'
import { preflightScript } from '../desktop/places/ssh-servers/set-up/scripts.ts'
import { createServerInstall } from '../desktop/places/ssh-servers/set-up/server-install.ts'
import { createSshClient } from '../desktop/places/ssh-servers/ssh-client.ts'
import { createSshTunnels } from '../desktop/places/ssh-servers/ssh-tunnels.ts'
import { straightFetch } from '../desktop/places/ssh-servers/straight-fetch.ts'
import { createTunnelEnds } from '../desktop/places/ssh-servers/tunnel-end.ts'
import { servePort } from '../platform/linux/children/serve-port.ts'
import { openWorld } from '../server/world.ts'
import { until } from './support/app.ts'

/** A machine with nothing on it, and an app of this version that sets its server up there. */
async function attic(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'attic-'))
  const world = await openWorld({ home })
  const machine = await world.ownMachine({ name: 'Attic' })
  const client = createSshClient({ dir: join(home, 'app'), home, platform: 'win32' })
  const openEnd = createTunnelEnds({ folder: () => home, servePort })
  const tunnels = createSshTunnels({ client, openEnd, fetch: straightFetch, onChange() {}, log() {} })
  t.after(async () => {
    tunnels.stopAll()
    await world.close()
    rmSync(home, { recursive: true, force: true })
  })
  const places: EnvironmentEntry[] = []
  const app = (version: string) =>
    createServerInstall({
      ...{ client, tunnels, version, fetch: straightFetch, sessionFetch: straightFetch, deviceLabel: 'Desk' },
      environments: () => places,
      save({ environmentId: _, ...entry }) {
        places.splice(0, places.length, ...places.filter(({ id }) => id !== entry.id), { ...entry, kind: 'remote' })
        return entry.id
      },
      freePort: () => freeLoopbackPort(() => []),
      ownEnvironmentId: async () => 'here',
      newId: () => `place-${places.length}`,
      onChange() {},
    })
  async function setUp(version: string, input: Partial<InstallInput> = {}) {
    const install = app(version)
    install.start({ target: 'attic', name: '', ...input })
    await until('the end', () => install.view().status !== 'running')
    const { failure, result } = install.view()
    return failure ?? result
  }
  return { machine, client, places, app, setUp, at: (...path: string[]) => join(machine.home, ...path) }
}

test('a bare machine gets the server, keeps it and its data over updates, and beside another', async (t) => {
  const { machine, places, app, setUp, at } = await attic(t)
  const about = { id: 'place-0', name: 'attic' }
  machine.registry.offer('1.0.0')
  assert.deepEqual(await setUp('1.0.0'), { ...about, version: '1.0.0' })
  const [first] = machine.pids()
  assert.deepEqual([await setUp('1.0.0'), machine.pids()], [{ ...about, version: '1.0.0' }, [first]])

  const second = await setUp('1.0.0', { folder: 'apps/second', name: 'Second' })
  assert.deepEqual(second, { id: 'place-1', name: 'Second', version: '1.0.0' })
  assert.deepEqual([machine.pids().length, machine.pids()[0]], [2, first])
  writeFileSync(at('apps/second/mine'), '')
  assert.deepEqual(await app('1.0.0').uninstall('place-1', true), { ok: true })
  assert.deepEqual([readdirSync(at('apps/second')), machine.pids()], [['mine'], [first]])

  machine.registry.offer('2.0.0')
  const data = () => readdirSync(at('.marlzelk-server/data')).length
  const before = data()
  // The line drops at each step; what was begun there goes on, or waits.
  for (const step of ['check', 'install', 'start'] as const) {
    const install = app('2.0.0')
    install.start({ target: 'attic', name: '' })
    await until(step, () => install.view().steps[step] === 'running' || install.view().status === 'failed')
    await machine.line.stop()
    await until('the end', () => install.view().status === 'failed')
    await machine.line.start()
  }
  assert.deepEqual(await setUp('2.0.0'), { ...about, version: '2.0.0' })
  assert.deepEqual([places.length, data() >= before, existsSync(at('.marlzelk-server/.lock'))], [2, true, false])
})

test('whatever shell the person has there, and however it greets, scripts run', async (t) => {
  const { machine, client, at } = await attic(t)
  writeFileSync(at('.bashrc'), 'seq 2000; printf Welcome; exec dash\n')
  for (const shell of ['/bin/dash', '/bin/bash', '/usr/bin/fish', '/bin/tcsh'].filter(existsSync)) {
    machine.useShell(shell)
    const lines: string[] = []
    const { code } = await client.run('attic', preflightScript(), { onLine: (line) => lines.push(line) })
    assert.deepEqual([code, lines.at(-1), lines.includes('@@fact os=Linux')], [0, '@@done', true], shell)
    assert.equal(lines.includes('2000'), shell === '/bin/bash')
  }
})
