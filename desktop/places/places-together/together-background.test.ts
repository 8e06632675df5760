import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { holdsBots } from '../../this-computer/workspaces/holds-bots.ts'
import type { ShownPlace } from './clicks.ts'
import { createTogetherBackground } from './together-background.ts'

const ada = { id: 'ada' }

/** A person who lives on My Cloud, with bots of this computer's own. */
function launch(t: TestContext, bots: unknown = [ada]) {
  const home = mkdtempSync(join(tmpdir(), 'background-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const folder = join(home, 'data-profiles/default')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'bots.json'), typeof bots === 'string' ? bots : JSON.stringify(bots))
  const clock = createMadeUpClock()
  const facts = {
    cloudHome: true,
    comingHome: false,
    on: true,
    shown: 'cloud' as ShownPlace | undefined,
    runs: undefined as string | undefined,
    busy: false,
    appOpen: false,
    /** What the way back to the frozen copy waits for. */
    leaving: undefined as Promise<void> | undefined,
  }
  const did: string[] = []
  const background = createTogetherBackground({
    cloudHome: () => facts.cloudHome,
    comingHome: () => facts.comingHome,
    on: () => facts.on,
    shown: () => facts.shown,
    dataDir: () => join(home, 'data'),
    appOpen: () => facts.appOpen,
    workspaces: {
      ownCopy: () => facts.runs === undefined,
      profile: () => facts.runs,
      async open(id) {
        did.push(`open ${id}`)
        facts.runs = id
        background.changed()
        return true
      },
      async leave() {
        did.push('leave')
        await facts.leaving
        facts.runs = undefined
        background.changed()
        return true
      },
    },
    async busy() {
      did.push('busy?')
      return facts.busy
    },
    async endLink() {
      did.push('end link')
      await undefined
      did.push('link ended')
    },
    clock,
    log: (line) => t.diagnostic(line),
  })
  return {
    background,
    facts,
    clock,
    /** What it did since the last look. */
    did: () => did.splice(0),
    async turn(on: boolean) {
      facts.on = on
      background.changed()
      await settle()
      await settle()
    },
  }
}
const stopped = ['end link', 'link ended', 'busy?', 'leave']

test('the workspace starts once, in the quiet after a launch, behind My Cloud’s page', async (t) => {
  const { background, clock, did, facts } = launch(t)
  background.start()
  background.settled()
  await clock.pass(14_999)
  assert.deepEqual(did(), [])
  await clock.pass(1)
  assert.deepEqual(did(), ['open default'])
  facts.runs = undefined
  background.settled()
  await clock.pass(120_000)
  assert.deepEqual(did(), [])
})

test('a window that is slow to show My Cloud still gets it, for two minutes', async (t) => {
  for (const [at, starts] of [
    [50_000, ['open default']],
    [180_000, []],
  ] as const) {
    const { background, clock, did, facts } = launch(t)
    facts.shown = 'waking'
    background.start()
    await clock.pass(at)
    facts.shown = 'cloud'
    background.settled()
    await clock.pass(1)
    assert.deepEqual(did(), starts)
  }
})

test('an app that stayed with the frozen copy keeps that running until its window has closed', async (t) => {
  const { background, clock, did, facts } = launch(t)
  facts.appOpen = true
  background.start()
  await clock.pass(600_000)
  assert.deepEqual(did(), [])
  facts.appOpen = false
  await clock.pass(30_000)
  assert.deepEqual(did(), ['open default'])

  // Its launcher takes the server back.
  Object.assign(facts, { appOpen: true, runs: undefined })
  background.changed()
  await clock.pass(600_000)
  assert.deepEqual(did(), [])
  facts.appOpen = false
  await clock.pass(30_000)
  assert.deepEqual(did(), ['open default'])
})

test('nothing starts for who doesn’t need it', async (t) => {
  const cases: [facts: Partial<ReturnType<typeof launch>['facts']>, bots?: unknown][] = [
    [{ on: false }],
    [{ cloudHome: false }],
    [{ comingHome: true }],
    [{ shown: 'other' }],
    [{ runs: 'work' }],
    [{}, []],
    [{}, [{ ...ada, hidden: true }, { ...ada, movedTo: 'cloud' }, { name: 'no id' }]],
    [{}, '{not json'],
  ]
  for (const [given, bots] of cases) {
    const { background, clock, did, facts } = launch(t, bots)
    Object.assign(facts, given)
    background.start()
    await clock.pass(130_000)
    assert.deepEqual(did(), [], JSON.stringify([given, bots]))
  }
  assert.equal(holdsBots('/nowhere'), false)
})

test('turned off, it stops once its bots are idle, and starts anew when turned on again', async (t) => {
  const { background, clock, did, facts, turn } = launch(t)
  background.start()
  await clock.pass(15_000)
  did()
  facts.busy = true
  await turn(false)
  // More news meanwhile starts no second stop.
  await turn(false)
  assert.deepEqual(did(), ['end link', 'link ended', 'busy?'])
  facts.busy = false
  await clock.pass(29_999)
  assert.deepEqual(did(), [])
  await clock.pass(1)
  assert.deepEqual(did(), stopped)

  await clock.pass(600_000)
  await turn(true)
  await clock.pass(15_000)
  assert.deepEqual(did(), ['open default'])

  // Turned on again while the server is on its way back.
  const leaving = Promise.withResolvers<void>()
  facts.leaving = leaving.promise
  await turn(false)
  await turn(true)
  assert.deepEqual([did(), facts.runs], [stopped, 'default'])
  leaving.resolve()
  await settle()
  assert.equal(facts.runs, undefined)
  await clock.pass(15_000)
  assert.equal(facts.runs, 'default')
})

test('bots that never rest keep it running, until the next news', async (t) => {
  const { background, clock, did, facts, turn } = launch(t)
  background.start()
  await clock.pass(15_000)
  facts.busy = true
  await turn(false)
  await clock.pass(3_600_000)
  assert.equal(did().filter((what) => what === 'busy?').length, 20)
  facts.busy = false
  await turn(false)
  assert.deepEqual(did(), stopped)
})

test('what the person opened or looks at is never stopped', async (t) => {
  const { background, clock, did, facts, turn } = launch(t)
  background.start()
  await clock.pass(15_000)
  did()
  facts.shown = 'computer'
  await turn(false)
  assert.deepEqual(did(), [])

  // They go to another workspace, and come back by themselves.
  for (const id of ['work', 'default']) {
    facts.runs = id
    background.changed()
  }
  facts.shown = 'cloud'
  await turn(false)
  await clock.pass(600_000)
  assert.deepEqual(did(), [])
})
