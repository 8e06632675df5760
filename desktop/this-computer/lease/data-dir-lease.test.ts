import assert from 'node:assert/strict'
import { type ChildProcess, execFileSync, fork } from 'node:child_process'
import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { acquireDataDirLease, describeDataDirLease, endLeftServer } from './data-dir-lease.ts'
import { type DataDirLeaseRecord, newRecord } from './lease-record.ts'
import { type MachineFiles, thisMachine } from './machine.ts'
import { processStartTicks } from './machine-identity.ts'
import { madeUpMachine } from './made-up-machine.ts'
import { acquireDataDirLeaseForProcess } from './process-lease.ts'

interface Answer {
  readonly done?: { ownerPid: number; delegated: boolean; variables: string[] } & Record<string, string>
  readonly refused?: string
}

let dir: string
let lease: string
let childLease: string
const started = new Set<ChildProcess>()

beforeEach(() => {
  dir = join(mkdtempSync(join(tmpdir(), 'lease-')), 'data')
  mkdirSync(join(dir, '.marlzelk-server-child'), { recursive: true })
  lease = join(dir, 'marlzelk-server.lease')
  childLease = join(dir, '.marlzelk-server-child', 'marlzelk-server.lease')
})
afterEach(() => {
  for (const child of started) child.kill('SIGKILL')
  started.clear()
})

/** A process that is ready to contend for a folder. */
async function contender(folder = dir, { args = [] as string[], env = {} } = {}) {
  const child = fork(fileURLToPath(new URL('made-up-contender.ts', import.meta.url)), [folder, ...args], {
    env: { ...process.env, ...env },
  })
  started.add(child)
  await once(child, 'message')
  return {
    pid: child.pid,
    process: child,
    /** Its answer, or nothing when it died over the task. */
    ask(task: 'take' | 'delegate' | 'release') {
      const { promise, resolve } = Promise.withResolvers<Answer | undefined>()
      child.removeAllListeners('message').once('message', resolve)
      child.removeAllListeners('exit').once('exit', () => resolve(undefined))
      child.send(task)
      return promise
    },
    async kill() {
      const ended = once(child, 'exit')
      child.kill('SIGKILL')
      await ended
    },
  }
}

const record = (change: Partial<DataDirLeaseRecord> = {}) => ({ ...newRecord(thisMachine), ...change })
const dead = (change = {}) => record({ boot: 'an-earlier-boot', ...change })
const elsewhere = (change = {}) => record({ host: 'elsewhere', boot: 'its-own', machine: 'b'.repeat(32), ...change })
const put = (path: string, value: unknown) => writeFileSync(path, JSON.stringify(value))
const stored = (path: string): DataDirLeaseRecord => JSON.parse(readFileSync(path, 'utf8'))
const nextName = (path: string, token: string) =>
  `${path}-${createHash('sha256').update(token).digest('hex').slice(0, 32)}`
const quoted = (path: string) => JSON.stringify(path)

test('a lease is one whole record of its owner alone, and is gone once released', () => {
  const held = acquireDataDirLease(dir)
  const text = readFileSync(lease, 'utf8')
  assert.equal(text, `${JSON.stringify(stored(lease))}\n`)
  assert.equal(Object.keys(stored(lease)).join(), 'version,pid,host,token,createdAt,boot,uptime,ns,start,machine')
  assert.deepEqual([stored(lease).pid, statSync(lease).mode & 0o777], [process.pid, 0o600])
  assert.deepEqual(readdirSync(dir), ['.marlzelk-server-child', 'marlzelk-server.lease'])
  assert.equal(describeDataDirLease(dir).state, 'alive')
  assert.throws(() => acquireDataDirLease(dir), {
    name: 'DataDirLeaseError',
    message: `Marlzelk is already using this data directory (process ${process.pid}). Close the other instance first. If no Marlzelk is running, delete this lease record and start again: ${quoted(lease)}.`,
  })
  assert.equal(readFileSync(lease, 'utf8'), text)

  assert.deepEqual([held.release(), held.release(), existsSync(lease)], [true, false, false])
  assert.throws(() => held.utilityServerLeaseEnvironment(), /cannot delegate a released/)
  assert.equal(describeDataDirLease(join(dir, 'missing')).state, 'none')
  assert.ok(!existsSync(join(dir, 'missing')))
})

test('of many processes one gets the folder, also while its last owner is being killed', async () => {
  put(lease, dead())
  const contenders = await Promise.all(Array.from({ length: 8 }, () => contender()))
  for (let round = 0; contenders.length > 1; round++) {
    const answers = await Promise.all(contenders.map(({ ask }) => ask('take')))
    const winners = contenders.filter((_, n) => answers[n]?.done)
    const refusals = answers.flatMap((answer) => answer?.refused ?? [])
    assert.ok(
      refusals.every((text) => /already using|already being recovered/.test(text)),
      refusals.join('\n'),
    )
    assert.equal(winners.length, 1, `round ${round}`)
    assert.equal(stored(lease).pid, winners[0]?.pid)
    contenders.splice(contenders.indexOf(winners[0] as (typeof contenders)[0]), 1)
    // The others try while it dies: one of them may get the folder, or none yet.
    const [, ...meanwhile] = await Promise.all([winners[0]?.kill(), ...contenders.map(({ ask }) => ask('take'))])
    const heirs = contenders.filter((_, n) => meanwhile[n]?.done)
    assert.ok(heirs.length <= 1, `round ${round}`)
    for (const heir of heirs) assert.deepEqual((await heir.ask('release'))?.done, true)
  }
})

test('wherever an owner dies, the next one gets the folder', async () => {
  const scenes = {
    'free folder': { left: undefined, changes: 4, files: [2] },
    'dead owner': { left: dead(), changes: 9, files: [2, 4] },
  }
  const deaths = Object.entries(scenes).flatMap(([name, { left, changes, files }]) => [
    ...Array.from({ length: changes + 1 }, (_, n) => ({ name, left, at: n + 1, how: 'before', dies: n < changes })),
    ...files.map((at) => ({ name, left, at, how: 'half', dies: true })),
  ])
  await Promise.all(
    deaths.map(async ({ name, left, at, how, dies }) => {
      const folder = mkdtempSync(join(tmpdir(), 'lease-'))
      if (left) put(join(folder, 'marlzelk-server.lease'), left)
      const dying = await contender(folder, { args: [String(at), how] })
      const answer = await dying.ask('take')
      assert.equal(answer === undefined, dies, `${name}, change ${at}`)
      if (answer) await dying.kill()
      const heir = acquireDataDirLease(folder)
      assert.equal(stored(join(folder, 'marlzelk-server.lease')).pid, process.pid)
      assert.ok(heir.release())
    }),
  )
})

test('whatever can’t be judged is refused and stays as it was', () => {
  const token = randomUUID()
  const recovery = `${lease}.reap-${token}`
  const advice = (...paths: string[]) =>
    ` If Marlzelk is not running on another computer or container that shares this folder, quit Marlzelk, delete ${paths.map(quoted).join(', ')} and start again.`
  const cases: [files: Record<string, unknown>, message: string][] = [
    [{ [lease]: 'no record' }, 'The Marlzelk data-directory lease is invalid; refusing to start to protect its state.'],
    [
      { [lease]: dead({ pid: 0 }) },
      'The Marlzelk data-directory lease is invalid; refusing to start to protect its state.',
    ],
    [{ [childLease]: [] }, 'The Marlzelk data-directory lease is invalid; refusing to start to protect its state.'],
    [
      { [lease]: elsewhere() },
      `This Marlzelk data directory is already owned by a process on another machine. Lease record: ${quoted(lease)}.${advice(lease)}`,
    ],
    [
      { [childLease]: elsewhere(), [lease]: dead() },
      `This Marlzelk data directory still has a delegated server on another machine. Delegated server lease: ${quoted(childLease)}.${advice(childLease)}`,
    ],
    [
      { [childLease]: elsewhere(), [lease]: elsewhere() },
      `This Marlzelk data directory still has a delegated server on another machine. Delegated server lease: ${quoted(childLease)}.${advice(childLease, lease)}`,
    ],
    [
      { [lease]: dead({ token }), [recovery]: elsewhere({ targetToken: token }) },
      `A stale Marlzelk data-directory lease is being recovered on another machine. Recovery record: ${quoted(recovery)}.`,
    ],
    [
      { [lease]: dead({ token }), [recovery]: record({ targetToken: token }) },
      'A stale Marlzelk data-directory lease is already being recovered; try again shortly.',
    ],
    [
      { [lease]: dead({ token }), [recovery]: dead({ targetToken: randomUUID() }) },
      'The Marlzelk stale-lease recovery record is invalid; refusing to start to protect its state.',
    ],
  ]
  for (const [files, message] of cases) {
    for (const path of [lease, childLease, recovery]) thisMachine.files.exists(path) && thisMachine.files.remove(path)
    for (const [path, value] of Object.entries(files)) put(path, value)
    assert.throws(() => acquireDataDirLease(dir), { name: 'DataDirLeaseError', message })
    for (const [path, value] of Object.entries(files)) assert.equal(readFileSync(path, 'utf8'), JSON.stringify(value))
    assert.deepEqual(
      readdirSync(dir).filter((name) => name.includes('candidate')),
      [],
    )
  }
  put(lease, elsewhere())
  const t = (key: string, params = {}) => `${key} ${JSON.stringify(params)}`
  assert.throws(
    () => acquireDataDirLease(dir, { t }),
    ({ message }) => message.endsWith(`.native.boot.sharedFolderAdvice ${JSON.stringify({ path: quoted(lease) })}`),
  )
  for (const bad of ['', ' \t', 'a\nb']) assert.throws(() => acquireDataDirLease(bad), /cannot lease an invalid/)
})

test('each dead reaper has one heir, up to a limit', () => {
  const token = randomUUID()
  put(lease, dead({ token }))
  let name = `${lease}.reap-${token}`
  for (let generation = 0; generation < 127; generation++) {
    const reaper = dead({ targetToken: token })
    put(name, reaper)
    name = nextName(`${lease}.reap-${token}`, reaper.token)
  }
  acquireDataDirLease(dir).release()
  assert.deepEqual([stored(name).pid, stored(name).targetToken], [process.pid, token])

  put(lease, dead({ token }))
  put(name, dead({ targetToken: token }))
  const before = readdirSync(dir)
  assert.throws(() => acquireDataDirLease(dir), /after repeated interrupted attempts/)
  assert.deepEqual(readdirSync(dir), before)
})

/** This machine, with something happening at one of its file operations. */
const withFiles = (change: Partial<MachineFiles>) => ({ ...thisMachine, files: { ...thisMachine.files, ...change } })

test('a dead lease that could not be removed is removed by the same process later', () => {
  put(lease, dead())
  const machine = withFiles({
    remove(path) {
      if (path === lease) throw Object.assign(new Error('busy'), { code: 'EBUSY' })
      thisMachine.files.remove(path)
    },
  })
  assert.throws(() => acquireDataDirLease(dir, { machine }), /could not retire the stale/)
  assert.ok(acquireDataDirLease(dir).release())
})

test('a lease that is a link to nowhere or a pipe is refused, not waited for', () => {
  let tries = 0
  const machine = withFiles({
    link(path, name) {
      if (++tries > 1) throw new Error('tried again')
      thisMachine.files.link(path, name)
    },
  })
  symlinkSync('nowhere', lease)
  assert.throws(() => acquireDataDirLease(dir, { machine }), /cannot read the data-directory lease/)

  rmSync(lease)
  execFileSync('mkfifo', [lease])
  assert.throws(() => acquireDataDirLease(dir), /cannot read the data-directory lease/)
})

test('a server that got in while its parent’s heir was at the door keeps that one out', () => {
  const machine = withFiles({
    link(path, name) {
      put(childLease, record())
      thisMachine.files.link(path, name)
    },
  })
  assert.throws(() => acquireDataDirLease(dir, { machine }), /previous server process \d+ is still shutting down/)
  assert.ok(!existsSync(lease))
})

test('servers started by the owner take turns, and one that outlives it blocks the folder until it ends', async () => {
  const owner = await contender()
  await owner.ask('take')
  const env = (await owner.ask('delegate'))?.done
  assert.deepEqual(env, {
    MARLZELK_INTERNAL_DATA_DIR_LEASE: `v1:${owner.pid}:${stored(lease).token}`,
    MARLZELK_INTERNAL_DATA_DIR_HOST: `${stored(lease).boot ?? '-'} ${stored(lease).machine ?? '-'}`,
  })

  const first = await contender(dir, { env })
  assert.deepEqual((await first.ask('take'))?.done, { ownerPid: first.pid, delegated: true, variables: [] })
  const { pid, boot, machine } = stored(childLease)
  assert.deepEqual([pid, boot, machine], [first.pid, stored(lease).boot, stored(lease).machine])
  const second = await contender(dir, { env })
  assert.match((await second.ask('take'))?.refused ?? '', /already using this data directory/)
  const stillThere = `Marlzelk's previous server process ${first.pid} is still shutting down. Try again shortly.`
  assert.equal((await owner.ask('release'))?.refused, stillThere)

  await first.kill()
  const third = await contender(dir, { env })
  assert.ok((await third.ask('take'))?.done?.delegated)
  assert.equal((await third.ask('release'))?.done, true)
  assert.match((await third.ask('take'))?.refused ?? '', /already using/, 'a capability serves once')
})

test('an orphaned server blocks the folder until it is ended, a capability of a dead owner opens nothing', async () => {
  const owner = await contender()
  await owner.ask('take')
  const env = (await owner.ask('delegate'))?.done
  const [orphan, late] = await Promise.all([contender(dir, { env }), contender(dir, { env })])
  await orphan.ask('take')
  assert.equal(endLeftServer(dir), false, 'its app still lives')
  await owner.kill()
  assert.throws(() => acquireDataDirLease(dir), { message: new RegExp(`process ${orphan.pid} is still shutting down`) })
  put(childLease, { ...stored(childLease), start: 1 })
  assert.equal(endLeftServer(dir), false, 'another process has its number')
  put(childLease, { ...stored(childLease), start: processStartTicks(thisMachine, Number(orphan.pid)) })
  const isNamed = { read: (path: string) => (/cmdline$/.test(path) ? 'editor\0' : thisMachine.files.read(path)) }
  assert.equal(endLeftServer(dir, withFiles(isNamed)), false, 'somebody else named another program')
  const ended = once(orphan.process, 'exit')
  assert.equal(endLeftServer(dir), true)
  await ended
  assert.match((await late.ask('take'))?.refused ?? '', /lease delegation is invalid/)
  assert.ok(acquireDataDirLease(dir).release())
})

test('only the exact capability is accepted, and nothing of it stays in the environment', () => {
  const held = acquireDataDirLease(dir)
  const { token } = stored(lease)
  const other = token.replace(/^./, (digit) => (digit === '0' ? '1' : '0'))
  const wrong = [
    '',
    `v2:${process.pid}:${token}`,
    `v1:0${process.pid}:${token}`,
    `v1:2147483648:${token}`,
    `v1:${process.pid}:${token.toUpperCase()}`,
    `v1:${process.pid}:${token} `,
    `v1:${process.pid}:${other}`,
    `v1:${process.ppid}:${token}`,
  ]
  for (const capability of wrong) {
    const env = { MARLZELK_INTERNAL_DATA_DIR_LEASE: capability, MARLZELK_INTERNAL_DATA_DIR_HOST: 'a b c', PATH: '/bin' }
    assert.throws(() => acquireDataDirLeaseForProcess(dir, env), {
      message: 'The Marlzelk desktop lease delegation is invalid; refusing to start to protect its state.',
    })
    assert.deepEqual(env, { PATH: '/bin' })
  }
  const locked = Object.freeze({ ...held.utilityServerLeaseEnvironment() })
  assert.throws(() => acquireDataDirLeaseForProcess(dir, locked), /could not consume its private desktop lease/)
  held.release()
})

test('a server takes its machine’s identity from its parent and asks no program for it', () => {
  const parent = madeUpMachine('darwin')
  for (const [host, boot, asked] of [
    [undefined, 'this-boot', 'sysctl,ioreg'],
    ['this-boot -', 'this-boot', ''],
    ['bad/boot nothex', 'this-boot', 'sysctl,ioreg'],
  ] as const) {
    const held = acquireDataDirLease(dir, { machine: parent })
    const child = madeUpMachine('darwin')
    const env = { ...held.utilityServerLeaseEnvironment(), ...(host && { MARLZELK_INTERNAL_DATA_DIR_HOST: host }) }
    const own = acquireDataDirLeaseForProcess(dir, env, child)
    assert.deepEqual([stored(childLease).boot, child.ran.join()], [boot, host === undefined ? '' : asked])
    own.release()
    held.release()
  }
})

test('a folder under its former name is moved once, and never over anything', () => {
  const base = mkdtempSync(join(tmpdir(), 'lease-'))
  const former = join(base, '.ferrowyndle')
  const now = join(base, 'chosen', '.marlzelk')
  const lines: string[] = []
  const take = (machine = thisMachine) =>
    acquireDataDirLease(now, { legacyDataDir: former, log: (line) => lines.push(line), machine }).release()

  mkdirSync(former)
  writeFileSync(join(former, 'config.json'), 'keys')
  take()
  assert.deepEqual([readFileSync(join(now, 'config.json'), 'utf8'), existsSync(former)], ['keys', false])
  mkdirSync(former)
  take()
  assert.deepEqual([existsSync(former), existsSync(join(now, 'config.json')), lines], [true, true, []])

  thisMachine.files.rename(now, join(base, 'away'))
  take(
    withFiles({
      rename() {
        throw new Error('in use')
      },
    }),
  )
  assert.deepEqual(lines, [`lease: ${former} could not be moved to ${now}: in use`])

  thisMachine.files.rename(now, join(base, 'away-too'))
  symlinkSync(join(base, 'unplugged-disk'), now)
  assert.throws(() => take(), /cannot create its data directory/)
  assert.ok(existsSync(former))
})
