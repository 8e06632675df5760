import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from '../../../../platform/memory/turns.ts'
import type { EnvironmentEntry } from '../../../ground/saved-places/environments.ts'
import type { TunnelsView } from '../ssh-tunnels.ts'
import type { InstallInput } from './install-input.ts'
import type { InstallView } from './install-view.ts'
import type { PlaceThere } from './pair-with-server.ts'
import { createServerInstall, installKey } from './server-install.ts'

const ID = '0123456789abcdef'.repeat(2)
const [LINUX, NODE, SSH] = [
  { os: 'Linux', arch: 'x86_64', home: '/home/zelk', user: 'zelk', systemd_user: 'yes', linger: 'no', port: 'none' },
  { install_id: ID, port: '8799', version: '0.1.193' },
  { target: 'zelk@10.0.0.5', remotePort: 8799, localPort: 40_100, folder: '.marlzelk-server' },
]
const KEY = installKey(ID, 'zelk') as string
const UP_TO_DATE = { ...LINUX, port: '8799', running: 'yes', installed: '0.1.193' }
const STEP_OF = { preflight: 'check', install: 'install', start: 'start', uninstall: 'uninstall' } as const

type Said =
  Readonly<Record<string, string>> | { readonly code: number; readonly stderr?: string; readonly say?: string }

/** A machine that answers each script as told, and what the app does with it. */
function setUp({ saved = [] as EnvironmentEntry[], signedIn = false, opens = true, pairing = 200 } = {}) {
  const said: Partial<Record<string, Said>> = { check: LINUX, install: NODE, start: { linger: 'yes' } }
  const ran: string[] = []
  const scripts: string[] = []
  const asked: string[] = []
  const open = new Map<string, unknown>()
  const places = [...saved]
  const views: InstallView[] = []
  const reply = (status: number, body: object) => Response.json(body, { status })
  const problem: TunnelsView = { new: { state: 'down', problem: 'refused' } }
  const install = createServerInstall({
    client: {
      async run(target, script, { onLine = () => {}, signal } = {}) {
        const marks = Object.entries(STEP_OF).find(([name]) =>
          script.includes(FIRST_LINES[name as keyof typeof STEP_OF]),
        )
        const step = marks?.[1] ?? 'connect'
        ran.push(`${step} ${target}`)
        scripts.push(script)
        const answer = said[step] ?? {}
        if (answer === HANGS) await new Promise((done) => signal?.addEventListener('abort', done))
        if (typeof answer.code === 'number') {
          if ('say' in answer) onLine(String(answer.say))
          return { code: answer.code, stderr: String(answer.stderr ?? '') }
        }
        for (const [key, value] of Object.entries(answer)) onLine(`@@fact ${key}=${value}`)
        onLine('@@done')
        return { code: 0, stderr: '' }
      },
    },
    tunnels: {
      ensure: (id, ssh) => void open.set(id, ssh),
      reconnect: () => true,
      stop: (id) => void open.delete(id),
      ready: async () => opens,
      view: () => (opens ? {} : problem),
    },
    environments: () => places,
    save({ environmentId: _, ...entry }: PlaceThere) {
      places.splice(0, places.length, ...places.filter(({ id }) => id !== entry.id), { ...entry, kind: 'remote' })
      return entry.id
    },
    async fetch(url) {
      asked.push(`plain ${new URL(url).pathname}`)
      if (url.endsWith('/pairing')) return reply(pairing, { code: 'ABCD-EFGH-2345' })
      return reply(200, { environmentId: 'there', label: 'Attic', version: '0.1.193' })
    },
    async sessionFetch(url, { body }) {
      asked.push(`session ${new URL(url).pathname} ${body ?? ''}`.trim())
      return url.endsWith('/session') ? reply(signedIn ? 200 : 401, { kind: 'session' }) : reply(200, {})
    },
    version: '0.1.193',
    deviceLabel: 'Desk',
    freePort: async () => 40_100,
    ownEnvironmentId: async () => 'here',
    newId: () => 'new',
    onChange: (view) => views.push(view),
  })
  return {
    ...{ install, said, ran, scripts, asked, open, places, views },
    async run(input: Partial<InstallInput> = {}) {
      ran.length = 0
      install.start({ target: 'zelk@10.0.0.5', name: '', ...input })
      await until('its end', () => install.view().status !== 'running')
      const { failure, result, notes } = install.view()
      return { failed: failure && `${failure.step} ${failure.code}`, detail: failure?.detail, result, notes }
    },
  }
}
const HANGS = { hangs: 'yes' }
const FIRST_LINES = {
  preflight: '# Looks a machine over.',
  install: '# Brings a version of the server',
  start: '# Has the system keep the server running',
  uninstall: '# Stops the server and removes',
}

test('a machine becomes a place, with one sign-in', async () => {
  const { run, ran, asked, places, open, views } = setUp()
  const { result, notes } = await run()
  assert.deepEqual([result, notes], [{ id: 'new', name: 'Attic', version: '0.1.193' }, []])
  assert.deepEqual(
    ran,
    ['connect', 'check', 'install', 'start'].map((step) => `${step} zelk@10.0.0.5`),
  )
  const ssh = { ...SSH, install: KEY }
  assert.deepEqual(places, [{ id: 'new', kind: 'remote', name: 'Attic', origin: 'http://127.0.0.1:40100', ssh }])
  assert.deepEqual(open.get('new'), ssh)
  assert.deepEqual(asked, [
    'plain /.well-known/marlzelk/environment',
    'plain /api/auth/pairing',
    'session /api/auth/pair {"code":"ABCD-EFGH-2345","cookie":true,"label":"Desk"}',
  ])
  assert.deepEqual(
    new Set(views.map(({ steps }) => Object.values(steps).join(' '))),
    new Set([
      'running waiting waiting waiting waiting',
      'done running waiting waiting waiting',
      'done done running waiting waiting',
      'done done done running waiting',
      'done done done done running',
      'done done done done done',
    ]),
  )
})

const place = (ssh: object): EnvironmentEntry => ({
  ...{ id: 'old', kind: 'remote', name: 'Loft', origin: 'http://127.0.0.1:40200' },
  ssh: { ...SSH, localPort: 40_200, ...ssh },
})
test('the same install stays one place, by whatever name it is reached', async () => {
  for (const [saved, id] of [
    [{ install: KEY, target: 'attic' }, 'old'],
    [{}, 'old'],
    [{ install: 'f'.repeat(32) }, 'old'],
    [{ install: 'f'.repeat(32), target: 'attic' }, 'new'],
    [{ install: KEY, folder: 'apps/second' }, 'new'],
  ] as const) {
    const { run, places, said, ran, asked } = setUp({ saved: [place(saved)], signedIn: true })
    said.check = UP_TO_DATE
    const { result } = await run()
    assert.deepEqual([result?.id, places.length], [id, id === 'old' ? 1 : 2], JSON.stringify(saved))
    assert.equal(ran.length, 3, 'a server that runs as it should isn’t started again')
    assert.equal(asked.includes('plain /api/auth/pairing'), id === 'new')
    if (id === 'old') assert.deepEqual(places, [place({ install: KEY })])
  }
})

test('a newer server stays as it is, and an older one never counts as up to date', async () => {
  for (const [there, more, version, floor, steps] of [
    ['0.1.200', {}, '0.1.200', '0.1.200', 3],
    ['0.1.99', {}, '0.1.193', '0.1.99', 4],
    ['0.1.193', { unproved: 'yes' }, '0.1.193', '0.1.193', 4],
    ['1.2', {}, '0.1.193', '', 4],
  ] as const) {
    const { run, said, scripts, ran } = setUp()
    said.check = { ...UP_TO_DATE, installed: there }
    said.install = { ...NODE, version, ...more }
    const { notes } = await run()
    assert.match(scripts[2] ?? '', new RegExp(`^version='${version}'\nfloor='${floor}'$`, 'm'))
    assert.deepEqual([ran.length, notes.includes('kept')], [steps, there === '0.1.200'], there)
  }
})

test('each end has a step and a code', async () => {
  const dropped = { code: 255, stderr: 'Connection to 10.0.0.5 closed by remote host.' }
  const auth = { code: 255, stderr: 'zelk@10.0.0.5: Permission denied (publickey).' }
  for (const [step, answer, failed] of [
    ['connect', auth, 'connect ssh-auth'],
    ['connect', { code: 255 }, 'connect ssh-other'],
    ['check', { ...LINUX, libc: 'musl' }, 'check machine-musl'],
    ['check', { code: 2 }, 'check check-exit'],
    ['install', { code: 1, say: '@@fail busy Another setup is running there' }, 'install busy'],
    ['install', { ...NODE, port: '80' }, 'install port'],
    ['install', auth, 'install ssh-auth'],
    ['install', dropped, 'install ssh-dropped'],
    ['start', { code: 255, stderr: 'Broken pipe' }, 'start ssh-dropped'],
    ['start', { code: 0, stderr: 'base64: not found' }, 'start start-exit'],
  ] as const) {
    const { run, said, places } = setUp()
    said[step] = answer
    assert.deepEqual([(await run()).failed, places], [failed, []])
  }
  const silent = setUp({ opens: false })
  const { failed, detail } = await silent.run()
  assert.deepEqual([failed, detail, silent.open.size], ['pair tunnel', 'refused', 0])
  assert.equal((await setUp({ pairing: 403 }).run()).failed, 'pair protected')
  for (const [input, code] of [
    [{ target: '-oProxyCommand=x' }, 'target-host'],
    [{ folder: '../x' }, 'options'],
    [{ port: 22 }, 'options'],
    [{ sshPort: 0 }, 'options'],
  ] as const) {
    const { run, ran } = setUp()
    assert.deepEqual([(await run(input)).failed, ran], [`connect ${code}`, []])
  }
})

test('what was called off, or has left the places, shows nothing any more, and the next can begin', async () => {
  const { install, places, said, run, views } = setUp()
  said.install = HANGS
  install.start({ target: 'attic', name: '' })
  await until('the installation', () => install.view().steps.install === 'running')
  assert.equal(install.start({ target: 'other', name: '' }).target, 'attic')
  assert.equal(install.cancel().status, 'idle')
  const { length } = views
  said.install = NODE
  assert.equal((await run({ target: 'attic' })).result?.name, 'attic')
  install.placesChanged()
  assert.deepEqual(new Set(views.slice(length).map(({ status }) => status)), new Set(['running', 'done']))
  places.length = 0
  install.placesChanged()
  assert.equal(install.view().status, 'idle')
})

test('a server is removed with its tunnel, or neither', async () => {
  const { install, said, open, scripts } = setUp({ saved: [place({ folder: 'apps/second' })] })
  open.set('old', {})
  assert.deepEqual(await install.uninstall('gone', true), { ok: false, problem: 'gone' })
  for (const [answer, problem] of [
    [{ code: 1, say: '@@fail busy Another setup is running there' }, 'busy'],
    [{ code: 255, stderr: 'Connection refused' }, 'refused'],
    [{ code: 2 }, 'other'],
    [{ code: 0, stderr: 'base64: not found' }, 'other'],
  ] as const) {
    said.uninstall = answer
    assert.deepEqual([await install.uninstall('old', false), open.size], [{ ok: false, problem }, 1])
  }
  said.uninstall = {}
  assert.deepEqual([await install.uninstall('old', true), open.size], [{ ok: true }, 0])
  assert.match(scripts.at(-1) ?? '', /^root="\$HOME"\/'apps\/second'\n(?:.*\n)*with_data='yes'\n/m)
})
