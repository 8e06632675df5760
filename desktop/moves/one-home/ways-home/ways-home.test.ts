import assert from 'node:assert/strict'
import { test } from 'node:test'
import { HOUR, MINUTE, madeUpMove, missing, NOON } from '../../../../test/support/made-up-move.ts'
import { CloudRequestFailure } from '../../../cloud/cloud-account/service-requests.ts'
import type { CloudAnswer } from '../../../cloud/sessions/owner-session.ts'
import type { OneHomeJournal } from '../journal.ts'
import type { BackupHome, HomeHere, OneHomeCloud, OneHomeNeeds } from '../needs.ts'

const SWITCHES = [
  ['routine:r1', true],
  ['routine:made-there', true],
  ['routine:off-there', false],
  ['webhook:w1', true],
  ['app-event:e1', true],
  ['routine:guest', true],
] as const
const DONE = {
  phase: 'done',
  stays: true,
  startedAt: NOON,
  frozenAt: NOON,
  reported: 'laptop',
  version: '1.0.0',
  lent: true,
  knownAs: 'env-1',
  letGo: true,
} as const
type Asked = { readonly [request: string]: number | undefined }

/** A computer whose bots live at My Cloud, and that answers as a test wants. */
function movedAway(stored: Partial<OneHomeJournal> = {}) {
  const move = madeUpMove({ ...DONE, ...stored })
  const did: string[] = []
  const state = {
    status: {} as Asked,
    there: {},
    typedAt: NOON - HOUR,
    brings: [] as Awaited<ReturnType<BackupHome['bring']>>[],
  }
  const answer = (at: string, body: object = {}): CloudAnswer => {
    const status = state.status[at] ?? 200
    if (!at.startsWith('GET')) did.push(at)
    return { ok: status < 400, status, own: true, body }
  }
  const call: HomeHere['call'] = async (method, route) =>
    answer(`${method} ${route} here`, method === 'POST' ? { movedTo: { held: [] } } : {})
  const backup: { -readonly [Name in keyof BackupHome]: BackupHome[Name] } = {
    async stage() {
      did.push('stage')
      return { switches: new Map(SWITCHES), confined: ['routine:guest'] }
    },
    async bring() {
      did.push('restore')
      return state.brings.shift() ?? { restored: 'b1', switches: new Map(SWITCHES) }
    },
    drop: () => void did.push('drop'),
  }
  const local = { ...move.needs.local, call, json: async () => ({ bots: [], conversations: [] }) }
  const session = {
    call: async (method: string, route: string, body: object = {}) =>
      answer(
        `${method} ${route}${'release' in body ? ' release' : ''}${'forget' in body ? ' forget' : ''}`,
        state.there,
      ),
    close: async () => {},
  } as unknown as Awaited<ReturnType<OneHomeNeeds['session']>>
  const start = (changes: Partial<OneHomeNeeds> = {}) =>
    move.start({
      local: {
        ...local,
        async unfreeze(how) {
          answer(`open ${how?.automations ?? 'as it was'}`)
        },
      },
      session: async () => session,
      lastInput: () => state.typedAt,
      again: backup,
      keepHome: backup,
      restart: () => void did.push('restart'),
      reportKept: async () => void did.push('told') === undefined,
      ...changes,
    })
  return { ...move, state, backup, session, start, did: () => did.splice(0) }
}

const REST = 'POST /api/home-lease'
const HERE = 'POST /api/home-lease/here here'
const OFF_THERE = 'POST /api/cloud-send/automations-off'
const LET_GO = `${REST} release forget`
const ATTIC = {
  movers: [
    { environmentId: 'env-1', computer: 'Laptop' },
    { environmentId: 'env-2', computer: 'Attic' },
  ],
}
const FAILED = ['drop', LET_GO]

test('the person’s only computer takes home all that My Cloud ran; with another one about, only what it had brought stops there', async () => {
  const only = movedAway()
  const first = only.start()
  await first.keep(true)
  assert.deepEqual(only.did(), [REST, 'stage', REST, HERE, 'open off', 'restore', 'restart'])
  assert.deepEqual(first.view(), { phase: 'back', kept: true, sole: true })
  await first.kick()
  assert.deepEqual(only.did(), [], 'nothing touches what the restore is about to replace')
  await only.start().kick()
  const on = ['routines/r1', 'routines/made-there', 'webhooks/w1'].map((route) => `PATCH /api/${route} here`)
  assert.deepEqual(only.did(), [...on, 'POST /api/cloud-send/home here', 'told'])

  const one = movedAway()
  one.state.there = ATTIC
  await one.start().keep(true)
  assert.deepEqual(one.journal()?.stopThere, ['routine:r1'])
  assert.equal(one.did()[2], OFF_THERE, 'asked before anything changes')
  one.state.status = { [OFF_THERE]: 503 }
  const second = one.start()
  await second.kick()
  assert.deepEqual(one.did(), [...on, OFF_THERE])
  one.state.status = {}
  await one.clock.pass(MINUTE)
  assert.deepEqual(one.did(), [OFF_THERE, 'POST /api/cloud-send/home here', 'told'])
  assert.deepEqual(second.view(), { phase: 'back', kept: true })
})

test('an automation that the move had yet to switch on at My Cloud goes on here, whichever way the bots come home', async () => {
  for (const isKept of [true, false]) {
    const { start, did, ends, needs } = movedAway({ phase: 'switch', switched: { 'routine:r1': true } })
    if (ends.cloud && !isKept) ends.cloud = { ...ends.cloud, ready: false, ended: true }
    const switches = () => new Map([['routine:off-there', true]])
    const home = start({ send: { ...needs.send, switches } })
    await (isKept ? home.keep(true) : home.kick())
    assert.equal(did().at(-1), 'restart')
    await start().kick()
    assert.ok(did().includes('PATCH /api/routines/off-there here'))
  }
})

test('whatever stops the way home, My Cloud works on meanwhile, and each cause waits its own time', async () => {
  const cases: [status: Asked, there: object, minutes: number, reason: string, did: string[]][] = [
    [{ [REST]: 409 }, { computer: 'Attic' }, 60, 'Attic runs the bots now.', [REST, 'drop']],
    [{ [REST]: 503 }, {}, 5, 'My Cloud did not pause.', [REST, 'drop']],
    [{ [REST]: 429 }, {}, 1, 'My Cloud did not pause.', [REST, 'drop']],
    [{ 'GET /api/home-lease': 503 }, {}, 5, 'My Cloud did not say which computers use it.', [REST, 'stage', ...FAILED]],
    [{ [OFF_THERE]: 404 }, ATTIC, 60, '', [REST, 'stage', OFF_THERE, ...FAILED]],
    [
      { [HERE]: 500 },
      {},
      1,
      'Marlzelk on this computer could not hold its bots.',
      [REST, 'stage', REST, HERE, ...FAILED],
    ],
  ]
  for (const [status, there, minutes, reason, expected] of cases) {
    const { start, did, state, journal, clock, log } = movedAway()
    Object.assign(state, { status, there })
    const home = start()
    await home.keep(true)
    assert.deepEqual(did(), expected, reason)
    assert.equal(log.join(), reason && `one home: this computer's bots come home later (${reason})`)
    assert.deepEqual([journal()?.phase, home.away(), clock.waits()], ['keeping', true, [minutes * MINUTE]])
    Object.assign(state, { status: {}, there: {} })
    await clock.pass(minutes * MINUTE)
    assert.equal(did().at(-1), 'restart')
  }
})

test('while the person is in another workspace here the way home waits, and My Cloud works on', async () => {
  // Whoever asked for their bots gets them after half a quiet minute; what the app began by itself waits until nobody is there.
  for (const [rejoin, next, waits] of [
    [undefined, 25_000, 0],
    [true, MINUTE, 4],
  ] as const) {
    const { start, did, state, ends, clock, now } = movedAway(rejoin && { phase: 'keeping', rejoin })
    state.brings = [{ later: 5_000 }]
    await start({
      async ownCopyBack() {
        ends.ownCopy = true
      },
    }).keep(true)
    did()
    ends.ownCopy = false
    state.typedAt = now()
    await clock.pass(5_000)
    assert.deepEqual([did(), clock.waits()], [FAILED, [next]])
    await clock.pass(waits * MINUTE)
    assert.deepEqual(did(), [])
    await clock.pass(next)
    assert.equal(did().at(-1), 'restart')
  }
})

test('nobody is taken out of another workspace here for a try that could only wait', async () => {
  const { start, state, ends, clock, now } = movedAway()
  state.status = { [REST]: 409 }
  let taken = 0
  const home = start({
    async ownCopyBack() {
      taken += 1
      ends.ownCopy = true
    },
  })
  await home.keep(true)
  ends.ownCopy = false
  state.typedAt = now()
  await home.kick()
  await clock.pass(59 * MINUTE)
  assert.equal(taken, 0, 'the next try is due in an hour')
  state.there = { bots: [{ id: 'b1', busy: true }] }
  await clock.pass(5 * MINUTE)
  assert.equal(taken, 0, 'a bot is at work on My Cloud')
  state.there = {}
  await clock.pass(MINUTE)
  assert.equal(taken, 1)
})

test('My Cloud rests for a few minutes at most, and its backup counts only if it rested all the time', async () => {
  const { start, did, state, clock, log } = movedAway()
  state.brings = Array(100).fill({ later: 5_000 })
  await start().keep(true)
  await clock.pass(5 * MINUTE - 1)
  assert.ok(!did().includes(LET_GO))
  await clock.pass(5_000)
  assert.deepEqual(did().slice(-2), FAILED)
  assert.match(log.join(), /No quiet moment came while My Cloud waited/)

  // Somebody types as the backup comes, and then this computer sleeps: My Cloud has worked on.
  const slept = movedAway()
  const { stage } = slept.backup
  slept.backup.stage = async () => {
    slept.state.typedAt = slept.now()
    return stage()
  }
  await slept.start().keep(true)
  slept.clock.sleep(3 * MINUTE)
  slept.backup.stage = stage
  await slept.clock.pass(MINUTE)
  assert.match(slept.log.join(), /did not stay paused/)
  assert.ok(!slept.did().includes('restore'))
})

test('a workspace that is in use is replaced only by all that it holds', async () => {
  const again = { phase: 'keeping', keptFrom: 'back', rejoin: true, sole: true } as const
  const lacking = movedAway(again)
  lacking.ends.check = () => missing({ memory: [{ bot: 'scout', path: 'a.md' }] })
  await lacking.start().keep(true)
  // Before My Cloud works on, this computer stops.
  assert.deepEqual(lacking.did(), [REST, 'stage', HERE, 'drop', HERE, `${REST} release`])
  const { phase, behind, rejoin } = lacking.journal() ?? {}
  assert.deepEqual([phase, behind, rejoin], ['back', { tries: 1, retryAt: NOON + MINUTE }, undefined])

  const { start, did, state, ends, clock, now } = movedAway(again)
  const { check } = ends
  ends.check = () => {
    clock.sleep(45_000)
    state.typedAt = now() - 40_000
    return check()
  }
  await start().keep(true)
  assert.ok(!did().includes('restore'), 'what was typed since the check began may be missing there')
  ends.check = check
  state.brings = [{ later: 5_000 }]
  await clock.pass(MINUTE / 2)
  assert.equal(did().at(-1), 'restore')
  // Its automations are off already.
  ends.check = () => missing({ memory: [{ bot: 'scout', path: 'a.md' }] })
  await clock.pass(5_000)
  assert.equal(did().at(-1), 'restart')
})

test('the switch turns back until this computer opens, and leaves the move as it was', async () => {
  const { start, did, state, journal } = movedAway()
  Object.assign(state, { status: { [OFF_THERE]: 404 }, there: ATTIC })
  const before = journal()
  const home = start()
  await home.keep(true)
  assert.deepEqual(home.view(), { phase: 'keeping', updating: true })
  await home.keep(false)
  assert.deepEqual({ ...journal(), phaseAt: undefined }, { ...before, phaseAt: undefined })
  assert.ok(!did().includes('open off'))

  const late = movedAway({ phase: 'keeping', leaving: true })
  assert.throws(() => void late.start().keep(false), /are on their way back/)
  assert.equal(late.files.keep.text(), 'null')
})

test('without its Cloud a computer opens at once: as the bots’ home, or to look at what it had', async () => {
  const ended = { ready: false, ended: true }
  const studio = { installationId: 'studio', name: 'Studio' }
  const gone = async () => 'deleted' as const
  const held = { gone: async () => 'ended' as const }
  const restored = { phase: 'back', gone: true, restored: true }
  // What it holds goes to another computer of the person's.
  const refuse = () => Promise.reject(new CloudRequestFailure(403, { error: 'other_computer' }))
  const others = { stage: refuse, bring: refuse, drop() {} }
  const another = { origin: 'https://new.example', id: 'new' }
  const since = NOON
  const LINE = 'POST /api/bot-moves/scout here'
  const inTeams = () => [{ bot: { id: 'scout', name: 'Scout' }, team: { id: 'acme', name: 'Acme' } }]
  const cases: [Partial<OneHomeCloud>, Partial<OneHomeNeeds>, Partial<OneHomeJournal>, string[], object | null][] = [
    [ended, {}, {}, ['open as it was', 'stage', 'restore', 'restart'], { phase: 'back' }],
    [{ ...ended, homecoming: studio }, {}, {}, ['open off'], { phase: 'back', elsewhere: { name: 'Studio', since } }],
    [
      { ...ended, homecoming: studio },
      { installation: async () => null },
      {},
      [],
      { phase: 'done', phone: false, held: [] },
    ],
    [another, { gone }, {}, ['open off'], { phase: 'back', gone: true }],
    [another, { gone, inTeams }, { wentOn: ['scout'] }, ['open off', LINE, LINE], { phase: 'back', gone: true }],
    [another, { gone }, { forgot: true }, ['open off'], null],
    [another, { gone }, { phase: 'home-again' }, [], { phase: 'back', lost: true }],
    // Only this computer's own stop knows of the move there.
    [ended, {}, { phase: 'back' }, ['open as it was', 'stage', 'restore', 'restart'], { phase: 'back' }],
    // Its owner took it off their list, and the service still holds it.
    [another, held, {}, ['open off', 'stage', 'restore', 'restart'], restored],
    [another, held, { phase: 'back' }, ['open off', 'stage', 'restore', 'restart'], restored],
    [another, held, { phase: 'home-again' }, ['stage', 'restore', 'restart'], { phase: 'back' }],
    [another, { ...held, again: others }, {}, ['open off'], { phase: 'back', gone: true, lost: true }],
  ]
  for (const [cloud, needs, stored, expected, line] of cases) {
    const { start, did, ends } = movedAway(stored)
    ends.frozen ||= stored.phase === 'back'
    ends.cloud = ends.cloud && { ...ends.cloud, ...cloud }
    const home = start(needs)
    await home.kick()
    assert.deepEqual([did().filter((one) => one !== 'drop'), home.view()], [expected, line])
    assert.equal(home.keeps(), needs.gone !== undefined && stored.phase !== 'home-again')
  }
})
