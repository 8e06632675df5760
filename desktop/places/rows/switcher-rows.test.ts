import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { MenuItem } from '../../../platform/desk.ts'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { SwitcherOptions } from '../../app/menus/place-switcher.ts'
import type { EnvironmentEntry, EnvironmentsState, RemoteEntry } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { createSwitcherRows } from './switcher-rows.ts'

const remote = (id: string, name: string, marks: Partial<RemoteEntry> = {}): RemoteEntry => ({
  id,
  kind: 'remote',
  name,
  origin: `https://${id}.example`,
  ...marks,
})
const cloud = remote('cloud', 'My Cloud', { home: true, color: 'purple' })
const office = remote('office', 'Office', { origin: 'https://office.example:8443' })
const team = remote('team', 'Acme', { team: { id: 't', role: 'owner' } })
const folder: EnvironmentEntry = { id: 'work', kind: 'local', name: 'Work', dataDir: '/data/work' }
const withCloud = { places: [cloud, office] }

const { shell } = createMemoryShell()
const icon = shell.pictures.fromPixels(new Uint8Array(4), { width: 1, height: 1 })

async function rows(
  {
    places = [],
    activeId = 'local',
    localColor,
    home,
    platform = 'linux',
    bots = () => Promise.reject(new Error('no server')),
    away = false,
  }: {
    places?: readonly EnvironmentEntry[]
    activeId?: string
    localColor?: EnvironmentsState['localColor']
    home?: string
    platform?: NodeJS.Platform
    bots?: (signal: AbortSignal) => Promise<unknown>
    away?: boolean
  },
  options: Partial<SwitcherOptions> = {},
) {
  const did: string[] = []
  const act = (what: string) => (id?: string) => void did.push([what, id].join(' ').trim())
  const switcherRows = createSwitcherRows({
    places: { current: () => ({ environments: places, activeId, ...(localColor && { localColor }) }) },
    platform,
    cloudHome: () => home,
    savedCloud: () => places.find((entry) => entry === cloud),
    botsAway: () => away,
    request: async (path, { signal }) => {
      assert.equal(path, '/api/bots')
      return Response.json(await bots(signal as AbortSignal))
    },
    words: englishText,
  })
  const items = await switcherRows({
    onSwitch: act('switch'),
    onForget: act('forget'),
    onConnect: act('connect'),
    sublabels: {},
    iconFor: (colour) => (colour === 'purple' ? icon : undefined),
    onAddCloud: undefined,
    localPlace: true,
    locals: [],
    onLocal: act('workspace'),
    onNewLocal: undefined,
    ...options,
  })
  const choose = () => {
    for (const { click } of items) click?.()
    return did
  }
  return { items, choose, ids: items.map(({ id = '-' }) => id.replace('workspace-', '')) }
}

/** The rows with a text, the one on screen marked. */
const texts = (items: readonly MenuItem[]) =>
  items.filter(({ label }) => label).map(({ label, checked }) => (checked ? `> ${label}` : label))

test('before My Cloud is home, every place can be chosen, and the one on screen forgotten', async () => {
  const { ids, items, choose } = await rows(
    { places: [office, folder, team], activeId: 'office', localColor: 'purple' },
    { onAddCloud: () => undefined, onNewLocal() {} },
  )
  assert.deepEqual(ids, ['local', 'team', 'office', 'work', 'add-cloud', '-', 'new-local', 'connect', 'forget'])
  assert.deepEqual(texts(items), [
    'This computer',
    'Acme · Super admin',
    '> Office',
    'Work',
    'Add a Cloud…',
    'New workspace on this computer…',
    'Connect to another computer…',
    'Forget “Office”…',
  ])
  const seconds = items.slice(1, 5).map(({ sublabel }) => sublabel)
  assert.deepEqual(seconds, ['Super admin', 'office.example:8443', '/data/work', 'Keeps your bots running 24/7'])
  assert.deepEqual([items[0]?.icon, items[2]?.icon], [icon, undefined])
  assert.deepEqual(choose(), [
    'switch local',
    'switch team',
    'switch office',
    'switch work',
    'connect',
    'forget office',
  ])
})

test('no server passes for another place by what it calls itself', async () => {
  const others = [remote('eve', 'This\u200b computer'), remote('mallory', '\u3164'), office]
  const places = [{ ...team, id: 'acme', origin: 'https://acme.example' }, team, ...others]
  const { items } = await rows({ places })
  assert.deepEqual(texts(items).slice(0, 6), [
    '> This computer',
    'Acme · Super admin · acme.example',
    'Acme · Super admin · team.example',
    'This\u200b computer · eve.example',
    '\u3164 · mallory.example',
    'Office',
  ])
  const alone = await rows({ places: [remote('eve', 'This computer')] }, { localPlace: false })
  assert.equal(texts(alone.items)[0], 'This computer · eve.example')
})

test('a workspace of this computer’s own is the one on screen in this computer’s place', async () => {
  const locals = [
    { id: 'default', label: 'This PC', shown: false },
    { id: 'lab', label: 'Lab', shown: true },
  ]
  const before = await rows({ places: [team], activeId: 'local' }, { locals })
  assert.deepEqual(texts(before.items).slice(0, 3), ['This computer', 'This PC', '> Lab'])
  assert.ok(before.choose().includes('workspace lab'))

  const home = await rows({ places: [cloud], activeId: 'cloud', home: cloud.origin }, { locals })
  assert.deepEqual(texts(home.items), ['This PC', '> Lab', 'My Cloud'])
  const elsewhere = await rows({ places: [office], activeId: 'office' }, { localPlace: false })
  assert.deepEqual(texts(elsewhere.items)[0], '> Office')
})

test('once My Cloud is home, whole places alone are offered, My Cloud first', async () => {
  const places = [office, folder, team, cloud]
  const home = cloud.origin
  const never = () => assert.fail('the local server was asked')
  const options = { sublabels: { cloud: 'Always on' }, onAddCloud: () => undefined }
  const atCloud = await rows({ places, activeId: 'cloud', home, bots: never }, options)
  assert.deepEqual(atCloud.ids, ['cloud', 'team', 'office'])
  assert.deepEqual(texts(atCloud.items), ['> My Cloud · Always on', 'Acme · Super admin', 'Office'])

  const atOffice = await rows({ places, activeId: 'office', home }, { onNewLocal() {} })
  assert.deepEqual(atOffice.ids, ['cloud', 'team', 'office', '-', 'new-local', '-', 'forget'])
  const atTeam = await rows({ places, activeId: 'team', home, platform: 'darwin' }, options)
  assert.deepEqual(texts(atTeam.items), ['My Cloud', '> Acme', 'Office'])
  assert.equal(atTeam.items[0]?.sublabel, 'Always on')
})

test('with My Cloud beside this computer, a line says where the bots live', async () => {
  const line = async (names: unknown[], away = false) => {
    const { items } = await rows({ ...withCloud, away, bots: async () => ({ bots: names.map((name) => ({ name })) }) })
    assert.deepEqual([items[0]?.enabled, items[1]?.kind], [false, 'separator'])
    return items[0]?.label
  }
  assert.equal(await line(['Ember'], true), 'Your bots live on My Cloud. This computer has its own: Ember.')
  assert.equal(await line([], true), 'Your bots live on My Cloud. This computer has none of its own.')
  assert.equal(
    await line([' Ana\n Lu ', 7, 'Bo', '', `${'🦊'.repeat(41)}`]),
    `These bots live on this computer: Ana Lu, Bo and ${'🦊'.repeat(40)}. My Cloud has its own.`,
  )
  assert.equal(
    await line(['Ember', 'Juno', 'Scout', 'Quill']),
    'These bots live on this computer: Ember, Juno and 2 more. My Cloud has its own.',
  )
  assert.equal(await line([]), 'This computer has no bots of its own yet. My Cloud has its own.')
})

test('a local server that says nothing, or nothing of use, costs the line and not the menu', async () => {
  const silent = (signal: AbortSignal) =>
    new Promise((_, fail) => signal.addEventListener('abort', () => fail(signal.reason)))
  const answers = [undefined, silent, async () => ({ bots: 'none' }), async () => null]
  for (const bots of answers) assert.equal((await rows({ ...withCloud, ...(bots && { bots }) })).ids[0], 'local')
})
