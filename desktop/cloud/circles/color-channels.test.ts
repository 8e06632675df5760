import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { type EnvironmentsState, savedPlace } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { guard } from '../../pages/senders/local-origin.ts'
import { withPlaceColor } from '../../places/environments/edits.ts'
import type { Circle } from '../../places/rail/circle.ts'
import type { CloudColorResult } from '../cloud-account/further-clouds.ts'
import { parseCloudList } from '../clouds/cloud-list.ts'
import { installColorChannels } from './color-channels.ts'

const remote = (id: string, marks = {}) =>
  ({ id, kind: 'remote', name: id, origin: `https://${id}.example`, ...marks }) as const
const listed = (id: string, more = {}) => ({
  ...{ id: `c-${id}`, name: id, role: 'owner', runsOn: 'cloud', status: 'ready', primary: false },
  origin: `https://${id}.example`,
  ...more,
})
const clouds = parseCloudList([
  listed('home', { primary: true }),
  listed('lab', { color: 'green' }),
  // The session's word on what somebody may do counts, not the saved one.
  listed('team', { role: 'member', teamId: 't' }),
  listed('attic', { runsOn: 'server', managed: false }),
])

/** A place's page, and the page that shows the menus of circles. */
async function open() {
  const { shell, openPage, inside } = createMemoryShell()
  const page = await openPage('https://lab.example/')
  const rail = await openPage('http://127.0.0.1:8799/rail')
  const facts = {
    saved: {
      environments: [
        remote('home', { home: true, color: 'purple' }),
        remote('lab', { cloud: { id: 'c-lab', role: 'owner' }, color: 'teal' }),
        remote('team', { team: { id: 't', role: 'admin' } }),
        remote('vps', { color: 'orange' }),
      ],
      activeId: 'local',
    } as EnvironmentsState,
    clouds: clouds as typeof clouds | undefined,
    service: 'saved' as CloudColorResult['outcome'],
  }
  const asked: unknown[][] = []
  const circle = (id: string) => ({ id, paint: { swatch: null } }) as Circle
  installColorChannels({
    hub: shell.hub,
    shownPage: (_, handler) => guard((from) => from.page === page, 'not on screen', handler),
    circleMenu: (_, handler) => guard((from) => from.page === rail, 'no menu', handler),
    saved: () => facts.saved,
    session: () => ({ clouds: facts.clouds, homeOrigin: 'https://home.example' }),
    circles: () => [
      ...['local', 'home', 'lab', 'team', 'vps', 'signed-in:c-attic', 'profile:work'].map(circle),
      { id: 'pending:c' } as Circle,
    ],
    async setCloudColor(...request) {
      asked.push(request)
      return { outcome: facts.service }
    },
    save(id, color) {
      facts.saved = withPlaceColor(facts.saved, id, color)
    },
    t: englishText.t,
  })
  const colorOf = (id: string) => savedPlace(facts.saved, id)?.color
  return { facts, asked, colorOf, page: inside(page).call, rail: inside(rail).call }
}

test('a colour is kept by whoever keeps it, and shows at once', async () => {
  const { facts, asked, colorOf, page } = await open()
  const cases: [id: string, swatch: string | null, look: object, shown: string | undefined, asks: unknown[][]][] = [
    ['lab', 'rose', { color: 'red', swatch: 'rose', change: 'admin' }, 'red', [['c-lab', 'rose']]],
    ['lab', 'slate', { color: null, swatch: null, change: 'admin' }, undefined, [['c-lab', 'slate']]],
    ['vps', 'amber', { color: 'yellow', swatch: 'amber', change: 'local' }, 'yellow', []],
    ['local', 'violet', { color: 'purple', swatch: 'violet', change: 'local' }, 'purple', []],
    ['local', null, { color: null, swatch: null, change: 'local' }, undefined, []],
  ]
  for (const [id, swatch, then, shown, asks] of cases) {
    facts.saved = { ...facts.saved, activeId: id }
    const look = { name: id === 'local' ? 'This computer' : id, ...then }
    assert.deepEqual(await page('workspaces:color', swatch), { outcome: 'saved', look })
    assert.deepEqual([await page('workspaces:look'), colorOf(id), asked.splice(0)], [look, shown, asks])
  }
})

test('a colour that nobody keeps shows nowhere', async () => {
  const { facts, asked, colorOf, rail } = await open()
  const recolor = async (id: string) => ((await rail('workspaces:recolor', id, 'rose')) as CloudColorResult).outcome
  assert.equal(await recolor('team'), 'refused')
  assert.deepEqual(asked, [])
  for (const outcome of ['refused', 'unsupported', 'failed'] as const) {
    facts.service = outcome
    assert.deepEqual([await recolor('home'), colorOf('home')], [outcome, 'purple'])
  }
  facts.clouds = undefined
  asked.length = 0
  const away = { name: 'lab', color: 'teal', swatch: 'green', change: null, reason: 'signed-out' }
  assert.deepEqual(await rail('workspaces:recolor', 'lab', 'rose'), { outcome: 'refused', look: away })
  assert.deepEqual(asked, [])
  // My Cloud's is kept here while the service lists no Clouds.
  assert.deepEqual([await recolor('home'), colorOf('home')], ['saved', 'red'])
})

test('a circle’s menu changes what the rail lists, a server without a saved place among it', async () => {
  const { facts, asked, page, rail } = await open()
  const before = facts.saved
  assert.deepEqual(await rail('workspaces:recolor', 'signed-in:c-attic', 'blue'), {
    outcome: 'saved',
    look: { name: 'attic', color: null, swatch: null, change: 'admin' },
  })
  assert.deepEqual([asked, facts.saved], [[['c-attic', 'blue']], before])

  const refusals: [id: unknown, swatch: unknown, why: RegExp][] = [
    ['gone', 'blue', /isn't here/],
    ['pending:c', 'blue', /isn't here/],
    [['vps'], 'blue', /isn't here/],
    ['vps', 'chartreuse', /Choose one of the colors/],
    ['vps', 7, /Choose one of the colors/],
    ['profile:work', 'blue', /no color/],
  ]
  for (const [id, swatch, why] of refusals) await assert.rejects(rail('workspaces:recolor', id, swatch), why)
  await assert.rejects(page('workspaces:recolor', 'vps', 'blue'), /no menu/)
  await assert.rejects(rail('workspaces:look'), /not on screen/)
})
