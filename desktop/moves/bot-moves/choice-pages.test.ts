import assert from 'node:assert/strict'
import { test } from 'node:test'
import { madeUpMove } from '../../../test/support/made-up-move.ts'
import type { OneHomeJournal } from '../one-home/journal.ts'
import { createKeepSwitch } from '../one-home/keep-switch.ts'
import { type ChoicePagesNeeds, createChoicePages } from './choice-pages.ts'

const named = (id: string) => ({ id, name: id.toUpperCase() })

/** The pages' side of a choice, with what it led to in its order. */
function madeUp(stored?: Partial<OneHomeJournal>, needs: Partial<ChoicePagesNeeds> = {}) {
  const move = madeUpMove(stored)
  const home = move.start()
  const did: string[] = []
  const does = (what: string) => void did.push(what)
  const here = { bots: [named('atlas'), named('juno')], ending: [] as string[] }
  const cloud = () => move.ends.cloud
  const pages = createChoicePages({
    home: {
      keeps: home.keeps,
      keep(on) {
        const turned = home.keep(on)
        does(`keep ${on}`)
        return turned
      },
    },
    chosen: {
      start(bots, how) {
        does(`start ${bots.map(({ id }) => id)} ${JSON.stringify(how)}`)
        return 'bots-1'
      },
      drop: async () => does('drop'),
      callOff: () => true,
      ending: () => here.ending,
      moving: () => [],
      retry: async () => {},
      view: () => null,
    },
    firstChoice: { bots: async () => here.bots, isOpen: async () => false, answer: () => does('answered') },
    mayMove: () => home.journal() === null,
    cloud,
    local: {
      async call(_, route) {
        does(route)
        const facts = { routines: 2, folder: '/users/ada/app', paths: ['/users/ada/app'] }
        return { ok: true, status: 200, own: true, body: { facts } }
      },
    },
    userFolder: '/users/ada',
    log() {},
    ...needs,
  })
  const keep = createKeepSwitch({ home, cloud, dropChosen: () => does('drop'), callOffServer: () => false })
  return { ...move, here, pages, keep, take: () => did.splice(0) }
}
const how = { folder: true, commands: false }

test('chosen bots go once the switch keeps the others; a question left open for long is followed by another look', async () => {
  const { pages, take, here, keep } = madeUp()
  await pages.move(['juno', 'stranger'], how)
  assert.deepEqual(take(), ['keep true', 'answered', 'start juno {"keepFolders":true}'])
  assert.deepEqual(keep.state(), { shown: true, on: true, moved: false, coming: false })
  await assert.rejects(pages.move(['stranger'], how), /Choose one of your bots/)
  here.ending = ['juno']
  await assert.rejects(pages.move(['juno'], how), /JUNO's move to My Cloud is still being cancelled/)

  let terminal = false
  const lending = {
    state: async () => ({ state: { enabled: true, folders: [], terminal }, paused: false }),
    async allowCommands(): Promise<boolean> {
      asks.here.bots = [named('atlas')]
      throw new Error('It is paused.')
    },
  }
  const asks = madeUp({}, { lending, mayMove: () => true })
  await asks.pages.move(['atlas', 'juno'], { folder: false, commands: true })
  assert.equal(asks.take().at(-1), 'start atlas {"keepFolders":false,"commandsError":"It is paused."}')
  terminal = true
  asks.ends.cloud = asks.ends.cloud && { ...asks.ends.cloud, moves: false }
  await assert.rejects(asks.pages.move(['atlas'], how), /no My Cloud to keep/)
  assert.deepEqual([asks.take(), here.bots.length], [[], 2])
})

test('everything moves instead, and what was on its way ends even while the bots are coming home', async () => {
  const { pages, take } = madeUp()
  const chosen = pages.move(['juno'], how)
  while (!take().includes('answered')) await null
  pages.moveEverything()
  await chosen
  assert.deepEqual(take(), ['answered', 'drop', 'keep false'])
  const coming = madeUp({ phase: 'keeping', leaving: true })
  assert.throws(() => coming.pages.moveEverything(), /on their way back/)
  assert.deepEqual(coming.take(), ['answered', 'drop'])
  assert.deepEqual(coming.keep.state(), { shown: true, on: false, moved: false, coming: true })
})

test('the switch shows where there is a My Cloud to keep the bots from, and stays once it is on', async () => {
  const { keep, ends, take } = madeUp()
  const mine = ends.cloud
  const shown = (cloud: Partial<typeof mine> | null) => {
    ends.cloud = cloud && mine && { ...mine, ...cloud }
    return keep.state().shown
  }
  const closed = [null, { origin: null }, { moves: false }]
  assert.deepEqual(closed.map(shown), [false, false, false])
  assert.throws(() => keep.set(true), /no My Cloud to keep/)
  assert.equal(shown({}), true)
  keep.set(true)
  assert.deepEqual(closed.map(shown), [false, false, true])
  keep.set(false)
  assert.deepEqual([take(), keep.state().on], [['drop'], false])
  const moved = madeUp({ phase: 'done' })
  assert.equal(moved.keep.state().moved, true)
})

test('what a move changes is asked for real bots alone, and names no folder in full', async () => {
  const { pages, take } = madeUp()
  assert.equal(await pages.changes(['../x', 'a b']), null)
  assert.deepEqual(take(), [])
  assert.deepEqual(await pages.changes(Array.from({ length: 600 }, (_, at) => `b${at}`)), {
    facts: { routines: 2, folder: '~/app' },
    lending: { paused: false, folderLent: true, terminal: false },
  })
  assert.equal(take()[0]?.split(',').length, 500)
})
