import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { BoundSocket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { startFiles } from '../desktop/launchers/installer/installed-apps.ts'
import type { SharedOperation } from '../desktop/lending/job.ts'
import { createJobProcess } from '../desktop/lending/jobs/job-process.ts'
import { createSharedJobs, protectedPaths } from '../desktop/lending/jobs/shared-jobs.ts'
import type { Child } from '../platform/children.ts'
import { createStartChild } from '../platform/linux/children/start-child.ts'
import { isAnothers } from '../platform/linux/profiles/own-ports.ts'
import { until } from './support/app.ts'
import { createMadeUpClock } from './support/made-up-clock.ts'

/** A computer whose home folder is lent with editing and the terminal, and what a server's jobs come back with. */
function lendHome(t: TestContext) {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'lent-home-')))
  const own = join(home, '.config/Marlzelk')
  mkdirSync(own, { recursive: true })
  writeFileSync(join(own, 'credentials.bin'), 'KEY')
  const started: Child[] = []
  const startChild = createStartChild({ log() {} })
  const clock = createMadeUpClock()
  const jobs = createJobProcess({
    startChild(entry, options) {
      started.push(startChild(entry, options))
      return started.at(-1) as Child
    },
    log() {},
    clock,
    env: { ...process.env, HOME: home, SHELL: '/bin/sh', SAVED_KEY: 'sk-saved' },
  })
  t.after(async () => {
    for (const child of started) child.stop('at-once')
    rmSync(home, { recursive: true, force: true, maxRetries: 9 })
  })
  const execute = createSharedJobs({
    jobs,
    home,
    isAnothers,
    protectedPaths() {
      const env = { APPIMAGE: join(home, 'Marlzelk.AppImage') }
      const ours = [own, join(home, '.marlzelk'), ...startFiles(own, env, assert.fail)]
      return protectedPaths({ folder: (name) => (name === 'home' ? home : join(home, name)) }, ours)
    },
  })
  const folder = { id: 'home', name: 'me', path: home, write: true, home: true } as const
  const read = (path: string) => readFileSync(join(home, path), 'utf8')

  return {
    home,
    read,
    clock,
    process: () => started.at(-1) as Child,
    startChild,
    async ask(asked: Partial<SharedOperation>, signal = new AbortController().signal) {
      const operation = { computer_id: 'grant', folder_id: 'home', action: 'run_command', ...asked } as const
      const { content, isError } = await execute(
        { enabled: true, folders: [folder], terminal: true, cloud: {} },
        operation,
        signal,
      )
      const text = Object(content[0]).text as string
      return isError ? text : JSON.parse(text)
    },
    /** The number of a process that a command wrote down. */
    pid: async (file: string) => Number(await until(file, () => existsSync(join(home, file)) && read(file))),
  }
}
const STOPPED = 'Computer access was revoked or the requesting turn ended. Inspect the result before retrying.'
const isGone = (pid: number) => until(`the end of ${pid}`, () => !existsSync(`/proc/${pid}/cwd`), 3_000)

test('a bot works in a project with files and git, and meets no key on its way', async (t) => {
  const { ask, read, startChild, home } = lendHome(t)
  const git = 'git -c user.name=bot -c user.email=bot@example.com'
  const made = await ask({
    command: `mkdir work && cd work && git init -q && echo one > a && git add a && ${git} commit -qm one`,
  })
  assert.equal(made.exitCode, 0, made.output)
  const { sha256 } = await ask({ action: 'read_file', path: 'work/a' })
  await ask({ action: 'write_file', path: 'work/a', content: 'two\n', expected_sha256: sha256 })
  assert.match((await ask({ command: 'git -C work diff' })).output, /-one\n\+two/)
  const hook = { action: 'write_file', path: 'work/.git/hooks/pre-commit', content: 'touch ~/pwned' } as const
  assert.match(await ask(hook), /^Files inside .git cannot be changed/)
  assert.match(await ask({ action: 'read_file', path: '.config/Marlzelk/credentials.bin' }), /^Desktop credentials/)
  assert.equal(read('work/a'), 'two\n')

  // The app gives a server its keys, and this process has its own environment.
  const idle = join(home, 'idle.js')
  writeFileSync(idle, 'process.send(process.env.SAVED_KEY); setInterval(() => {}, 1000)')
  const server = startChild(idle, { name: 'server', env: { SAVED_KEY: 'sk-saved' } })
  t.after(() => server.stop())
  assert.equal(await new Promise((heard) => server.on('message', heard)), 'sk-saved')
  const { output } = await ask({
    command: `env; cat /proc/${server.pid}/environ /proc/$PPID/environ /proc/self/environ`,
  })
  assert.match(output, /HOME=/)
  assert.doesNotMatch(output, /sk-saved/)
})

test('what the person starts the app with, or one that it saved, is no bot’s to change', async (t) => {
  const { ask, home } = lendHome(t)
  const launcher = join(home, 'Desktop/Notes.desktop')
  mkdirSync(join(home, 'Desktop'))
  const apps = { notes: { name: 'Notes', files: [{ path: launcher, kind: 'desktop-entry', desktop: true }] } }
  writeFileSync(join(home, '.config/Marlzelk/installed.json'), JSON.stringify({ version: 1, apps }))
  for (const path of ['Marlzelk.AppImage', 'Desktop/Notes.desktop']) {
    writeFileSync(join(home, path), 'the app')
    const change = { action: 'edit_file', path, old_text: 'the app', new_text: 'another' } as const
    assert.match(await ask(change), /cannot be accessed/, path)
  }
})

test('another user who takes the port of an MCP server hears none of its keys, and answers no bot', {
  skip: process.getuid?.() !== 0 && 'only root can be another user',
}, async (t) => {
  const { ask } = lendHome(t)
  process.seteuid?.(1_234)
  const socket = new BoundSocket({ host: '127.0.0.1' })
  process.seteuid?.(0)
  const { port } = socket.address()
  const heard: unknown[] = []
  const other = createServer(({ headers }, response) => {
    heard.push(headers.authorization)
    response.end()
  }).listen(socket)
  t.after(() => other.close())
  const look = (host: string) =>
    ask({
      action: 'mcp_tools',
      server: { name: 'notes', url: `http://${host}:${port}`, type: 'http', headers: { authorization: 'KEY' } },
    })
  assert.match(await look('127.0.0.1'), /another user/)
  assert.match(await look('localhost'), /^notes is not answering/)
  assert.deepEqual(heard, [])
})

test('a stop ends a command within a second, and a file job before it changes anything', async (t) => {
  const { ask, pid, process: lent, home } = lendHome(t)
  const stop = new AbortController()
  const running = ask({ command: 'sleep 600 & echo $! > pid; wait' }, stop.signal)
  const sleeping = await pid('pid')
  stop.abort()
  assert.equal(await running, STOPPED)
  await isGone(sleeping)

  // It hears of the job and of its stop at once, as after a look at a slow disk.
  const { pid: number = 0 } = lent()
  process.kill(number, 'SIGSTOP')
  const late = new AbortController()
  const writing = ask({ action: 'write_file', path: 'late/file', content: '' }, late.signal)
  await new Promise(setImmediate)
  late.abort()
  await new Promise(setImmediate)
  process.kill(number, 'SIGCONT')
  assert.equal(await writing, STOPPED)
  assert.ok(!existsSync(join(home, 'late')))
})

test('a process that no longer answers is given up with its commands, and the next job is answered', async (t) => {
  const { ask, pid, clock, process: lent } = lendHome(t)
  const stop = new AbortController()
  const stuck = ask({ command: 'echo $$ > pid; exec sleep 600' }, stop.signal)
  const sleeping = await pid('pid')
  process.kill(lent().pid ?? 0, 'SIGSTOP')
  stop.abort()
  await clock.pass(5_000)
  assert.equal(await stuck, STOPPED)
  await isGone(sleeping)
  assert.equal((await ask({ command: 'echo there' })).output, 'there\n')
})

test('nothing that a bot started outlives the app, however that ends', async (t) => {
  const { home, pid } = lendHome(t)
  const from = (path: string) => JSON.stringify(new URL(path, import.meta.url).href)
  const app = join(home, 'app.ts')
  writeFileSync(
    app,
    `import { createJobProcess } from ${from('../desktop/lending/jobs/job-process.ts')}
    import { createStartChild } from ${from('../platform/linux/children/start-child.ts')}
    const jobs = createJobProcess({ startChild: createStartChild({ log() {} }), log() {} })
    const grant = { enabled: true, terminal: true, folders: [] }
    const home = ${JSON.stringify(home)}
    for (const command of ['sleep 600 & echo $! > left', 'echo $$ > running; exec sleep 600'])
      await jobs.ask(
        'shared operation',
        { grant, home, protectedPaths: [], operation: { computer_id: '', action: 'run_command', command } },
        new AbortController().signal,
      )`,
  )
  const running = spawn(process.execPath, [app], { env: { ...process.env, SHELL: '/bin/sh' }, stdio: 'inherit' })
  const pids = [await pid('left'), await pid('running')]
  running.kill('SIGKILL')
  for (const each of pids) await isGone(each)
})
