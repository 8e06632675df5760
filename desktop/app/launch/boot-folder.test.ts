import assert from 'node:assert/strict'
import { constants } from 'node:os'
import { test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { ServerEndingError } from '../../this-computer/lease/lease-record.ts'
import { createBootFolder } from './boot-folder.ts'
import { createHeldLease } from './data-folders.ts'

function boot({
  active = '/home/me/.marlzelk-work',
  workspace = undefined as string | undefined,
  missing = false,
  broken = [] as string[],
  /** How the disk refuses whatever is written. */
  disk = undefined as object | undefined,
  answers = [true],
  /** When the server of an earlier launch ends. */
  free = 0,
  hangs = false,
  /** The person leaves the folder to another computer. */
  isLeft = false,
} = {}) {
  const clock = createMadeUpClock()
  const did: string[] = []
  const lines: string[] = []
  const boxes: string[] = []
  const closeBox = Promise.withResolvers<void>()
  const lease = createHeldLease({
    defaultDir: '/home/me/.marlzelk',
    legacyDir: '/home/me/.former',
    acquire(dir, { legacyDataDir }) {
      if (broken.includes(`take ${dir}`)) throw new Error(`${dir} is in use`)
      if (disk) throw new Error('no lease', { cause: disk })
      if (clock.now() < free) throw new ServerEndingError('a server still ends')
      did.push(`lease ${dir}${legacyDataDir ? ` or ${legacyDataDir}` : ''}`)
      return {
        release() {
          if (broken.includes(`release ${dir}`)) throw new Error('still shutting down')
          did.push(`release ${dir}`)
        },
        utilityServerLeaseEnvironment: () => ({ dir }),
      }
    },
    log: (line) => lines.push(line),
  })
  const folder = createBootFolder({
    places: {
      bootFolder: async (defaultDir) => (missing ? { dataDir: defaultDir, missingDir: active } : { dataDir: active }),
      stayHere: () => did.push('stay here'),
    },
    workspace: { folder: () => workspace, forget: () => did.push('forget workspace') },
    lease,
    defaultDir: '/home/me/.marlzelk',
    startServer: async () => {
      did.push('start')
      return answers.shift() ?? false
    },
    hasStuckServer: () => broken.includes('stop'),
    endLeftServer(dir) {
      if (hangs) free = clock.now() + 200
      did.push(`end the server of ${dir}`)
      return hangs
    },
    freeFromOther: async () => !isLeft,
    isQuitting: () => false,
    tellOnceOpen: (title) => boxes.push(title),
    errorBox(title, body) {
      boxes.push(disk ? body : title)
      return closeBox.promise
    },
    quit: () => did.push('quit'),
    t: englishText.t,
    log: (line) => lines.push(line),
    clock,
  })
  return { ...folder, clock, did, lines, boxes, held: lease, closeBox: closeBox.resolve }
}
const { t } = englishText
const own = '/home/me/.marlzelk'

test('a missing folder is never made: this computer’s own is opened', async () => {
  const app = boot({ missing: true })
  assert.ok(await app.lease())
  assert.deepEqual(app.did, ['stay here', 'lease /home/me/.marlzelk or /home/me/.former'])
  assert.deepEqual(app.boxes, [t('native.boot.folderMissing.title')])
  assert.match(app.lines.join(), /work is missing; falling back/)
})

test('a folder whose server won’t start gives way to the default one', async () => {
  const app = boot()
  await app.lease()
  assert.ok(await app.fallBack())
  assert.deepEqual(app.did, [
    'lease /home/me/.marlzelk-work',
    'forget workspace',
    'stay here',
    'release /home/me/.marlzelk-work',
    'lease /home/me/.marlzelk or /home/me/.former',
    'start',
  ])
  assert.deepEqual(app.boxes, [t('native.boot.unhealthy.title')])
  assert.ok(await app.fallBack(), 'the default folder has nothing to fall back to')
  assert.equal(app.boxes.length, 1)
})

test('the workspace open last comes first; where another server has it, the launch goes on without it', async () => {
  const workspace = '/home/me/.marlzelk-profiles/cafe'
  const free = boot({ workspace })
  assert.ok(await free.lease())
  assert.deepEqual(free.did, [`lease ${workspace}`])

  const taken = boot({ workspace, broken: [`take ${workspace}`] })
  assert.ok(await taken.lease())
  assert.deepEqual([taken.did, taken.boxes], [['forget workspace', 'lease /home/me/.marlzelk-work'], []])
  assert.match(taken.lines.join(), /cafe is in use/)
})

test('a launch waits for the server of a killed one to end, though not for ever', async () => {
  const workspace = '/home/me/.marlzelk-profiles/cafe'
  const soon = boot({ workspace, free: 9_000 })
  const taken = soon.lease()
  await soon.clock.pass(9_000)
  assert.deepEqual([await taken, soon.did], [true, [`lease ${workspace}`]])

  const never = boot({ active: own, free: Number.POSITIVE_INFINITY })
  const refused = never.lease()
  await never.clock.pass(10_000)
  assert.deepEqual(never.boxes, [t('native.boot.unsafe.title')])
  never.closeBox()
  assert.equal(await refused, false)

  const ended = boot({ workspace, free: Number.POSITIVE_INFINITY, hangs: true })
  const late = ended.lease()
  await ended.clock.pass(10_500)
  assert.deepEqual([await late, ended.did.length, ended.boxes], [true, 2, []])
})

test('where the disk is full or read-only, the person reads that', async () => {
  for (const [disk, text] of [
    [{ errno: -constants.errno.EDQUOT }, 'native.boot.diskFull'],
    [{ code: 'EROFS' }, 'native.boot.readOnly'],
  ] as const) {
    const app = boot({ active: own, disk })
    app.closeBox()
    assert.equal(await app.lease(), false)
    assert.deepEqual(app.boxes, [t(text)])
  }
})

test('when that fails too, or a server won’t stop, the app says so and then quits', async () => {
  for (const more of [{ answers: [false] }, { broken: ['stop'] }]) {
    const app = boot(more)
    await app.lease()
    const ended = app.fallBack()
    await settle()
    assert.deepEqual([app.boxes, app.did.includes('quit')], [[t('native.boot.failed.title')], false])
    assert.equal(app.did.includes('start'), !more.broken, 'nothing starts beside a server that won’t stop')
    app.closeBox()
    assert.deepEqual([await ended, app.did.at(-1)], [false, 'quit'])
  }
})

test('a place’s folder that can’t be taken gives way to the default one; where that is in use, the launch ends', async () => {
  const app = boot({ broken: ['take /home/me/.marlzelk-work'] })
  assert.ok(await app.lease())
  assert.deepEqual(app.did, ['stay here', 'lease /home/me/.marlzelk or /home/me/.former'])
  assert.deepEqual(app.boxes, [t('native.boot.unsafe.title')])

  const taken = boot({ active: own, broken: [`take ${own}`] })
  const ended = taken.lease()
  taken.closeBox()
  assert.deepEqual([await ended, taken.did], [false, ['quit']])
})

test('whoever leaves their folder to another computer isn’t told what they know', async () => {
  const app = boot({ active: own, broken: [`take ${own}`], isLeft: true })
  assert.deepEqual([await app.lease(), app.did, app.boxes], [false, ['quit'], []])
})

test('a lease that can’t be released is kept and tried again', async () => {
  const broken = ['release /home/me/.marlzelk-work']
  const app = boot({ broken })
  await app.lease()
  await app.fallBack()
  assert.ok(app.lines.includes('boot fallback lease release failed: still shutting down'))
  broken.pop()
  app.held.release('at the end')
  assert.deepEqual(app.did.slice(-2), ['release /home/me/.marlzelk-work', 'release /home/me/.marlzelk'])
})
