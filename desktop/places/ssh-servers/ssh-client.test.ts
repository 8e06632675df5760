import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { type TestContext, test } from 'node:test'
import { servePort } from '../../../platform/linux/children/serve-port.ts'
import { openSshMachine } from '../../../server/ssh-machine.ts'
import { freePort, until } from '../../../test/support/app.ts'
import { controlFolder } from './control-folder.ts'
import { createSshClient, sshConfigText } from './ssh-client.ts'
import { createSshTunnels } from './ssh-tunnels.ts'
import { straightFetch } from './straight-fetch.ts'
import { createTunnelEnds } from './tunnel-end.ts'

function freshHome(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'ssh-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  return home
}

/** A machine behind SSH, and a person whose configuration for their terminal is in the way of everything else. */
async function garage(t: TestContext) {
  const home = freshHome(t)
  const machine = await openSshMachine({ home, host: 'garage', folder: join(home, 'garage'), port: 0 })
  t.after(machine.stop)
  const path = join(home, '.ssh/config')
  const taken = createServer().listen(0, '127.0.0.1')
  t.after(() => taken.close())
  await until('the port', () => taken.listening)
  const forward = `127.0.0.1:${(taken.address() as AddressInfo).port} 127.0.0.1:1`
  const own = [
    ...['RemoteCommand cat', `LocalForward ${forward}`, 'ClearAllForwardings yes'],
    ...['ForkAfterAuthentication yes', 'StdinNull yes', 'SessionType none', 'IgnoreUnknown Newer', 'Newer yes'],
  ]
  writeFileSync(path, `${readFileSync(path, 'utf8')}  ${own.join('\n  ')}\n`)
  return { home, machine, client: createSshClient({ dir: join(home, 'app'), home, platform: 'win32' }) }
}

test('a script runs as it is, and its lines and its end come back', async (t) => {
  const { home, client, machine } = await garage(t)
  const lines: string[] = []
  const script = `printf 'a\\r\\nb — $((1 + 1))'; echo "it's wrong" >&2; exit 3`
  const ran = await client.run('garage', script, { onLine: (line) => lines.push(line) })
  assert.deepEqual([lines, ran.code], [['a', 'b — $((1 + 1))'], 3])
  assert.match(ran.stderr, /it's wrong\n$/)
  const [host] = await client.hosts()
  assert.deepEqual([host?.name, host?.hostname, host?.port], ['garage', '127.0.0.1', machine.port])

  const cancel = new AbortController()
  const long = client.run('garage', 'echo begun; sleep 2', { signal: cancel.signal, onLine: () => cancel.abort() })
  assert.equal((await long).code, 255)
  await machine.stop()
  const refused = await client.run('garage', '')
  assert.deepEqual([refused.code, /refused/.test(refused.stderr)], [255, true])
  await machine.start()

  const without = createSshClient({ dir: join(home, 'app'), home, platform: 'win32', env: { PATH: '/nowhere' } })
  const missing = await without.run('garage', '')
  assert.deepEqual([missing.code, /ENOENT/.test(missing.stderr)], [255, true])
  writeFileSync(join(home, 'file'), '')
  const unwritable = createSshClient({ dir: join(home, 'file'), home, platform: 'win32' })
  assert.equal((await unwritable.run('garage', '')).code, 255)
  await assert.rejects(unwritable.hosts())
})

test('a tunnel leads this user alone to a server there, whatever else the person has ssh do', async (t) => {
  const { home, client } = await garage(t)
  const server = createServer((_, response) => response.end('{"app":"marlzelk"}')).listen(0, '127.0.0.1')
  t.after(() => server.close())
  await until('the server', () => server.listening)
  const openEnd = createTunnelEnds({ folder: () => home, servePort })
  const tunnels = createSshTunnels({ client, openEnd, fetch: straightFetch, onChange() {}, log() {} })
  t.after(tunnels.stopAll)
  const remotePort = (server.address() as AddressInfo).port
  const ssh = { target: 'garage', remotePort, localPort: await freePort(), folder: 'zelk' }
  tunnels.ensure('garage', ssh)
  assert.equal(await tunnels.ready('garage', 30_000), true)
  const heardBy = (user: object) => text(spawn('curl', ['-s', `http://127.0.0.1:${ssh.localPort}`], user).stdout)
  assert.equal(await heardBy({}), '{"app":"marlzelk"}')
  if (process.getuid?.() === 0) assert.equal(await heardBy({ uid: 65_534 }), '', 'another user of this computer')

  // The server itself stands at this computer's end here, and would answer.
  tunnels.ensure('taken', { ...ssh, localPort: remotePort })
  await until('its end', () => tunnels.view().taken?.state === 'down')
  assert.deepEqual(tunnels.view().taken, { state: 'down', problem: 'port' })
})

test('the person’s own settings come before the system’s, also where a path has blanks', (t) => {
  const home = join(freshHome(t), 'a "home"')
  const first = '# Written by the Zelk app for the servers it sets up. Regenerated; your own ~/.ssh/config wins.\n'
  assert.equal(sshConfigText(home, '/nowhere'), first)
  mkdirSync(join(home, '.ssh'), { recursive: true })
  writeFileSync(join(home, '.ssh/config'), '')
  const system = join(home, 'system')
  writeFileSync(system, '')
  const quoted = [join(home, '.ssh/config'), system].map((path) => `Include "${path.replaceAll('"', '\\"')}"\n`)
  assert.equal(sshConfigText(home, system), first + quoted.join(''))
})

test('machines come from included files too, each once, however those include each other', async (t) => {
  const home = freshHome(t)
  const file = (name: string, text: string) => {
    mkdirSync(join(home, '.ssh/more'), { recursive: true })
    writeFileSync(join(home, '.ssh', name), text)
  }
  file('config', 'Host first\nInclude more/*.conf ~/.ssh/one\n')
  file('more/b.conf', 'Host second first\nInclude config\n')
  file('more/a.conf', 'Host code\n')
  file('one', 'Host level1\nInclude two\n')
  file('two', 'Host level2\nInclude three\n')
  file('three', 'Host level3\nInclude four\n')
  file('four', 'Host level4\n')
  const client = createSshClient({
    ...{ dir: join(home, 'app'), home },
    async execFile(_, args) {
      const name = args.at(-1)
      if (name === 'second') throw new Error('it takes too long')
      return { stdout: `hostname ${name === 'code' ? 'github.com' : name}\nport 2200\n` }
    },
  })
  assert.deepEqual(
    (await client.hosts()).map(({ name, port }) => [name, port]),
    [
      ['first', 2200],
      ['second', 22],
      ['level1', 2200],
      ['level2', 2200],
      ['level3', 2200],
    ],
  )
})

test('connections are shared only through a folder that is the person’s own', (t) => {
  const parent = freshHome(t)
  const find = (platform: NodeJS.Platform) => controlFolder({ home: parent, platform, parent })
  assert.equal(find('win32'), undefined)
  const folder = find('linux') ?? assert.fail()
  assert.equal(statSync(folder).mode & 0o777, 0o700)
  assert.equal(find('linux'), folder)
  rmSync(folder, { recursive: true })
  symlinkSync(parent, folder)
  assert.equal(find('linux'), undefined)
  assert.ok(existsSync(folder))
})
