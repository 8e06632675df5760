import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { settle } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { createPlaceSwitch } from '../switching/place-switch.ts'
import type { Circle } from './circle.ts'
import { createRailAskers } from './rail-askers.ts'
import { installRailChannels } from './rail-channels.ts'

afterEach(() => setLocalOrigin(undefined))

const circle = (id: string, more: Partial<Circle> = {}): Circle => ({
  ...{ id, name: id, color: null, kind: 'cloud', opens: true },
  ...more,
})
const here = circle('local', { kind: 'computer' })
const server = { kind: 'server', removable: true, forget: true, renames: true } as const
const all = [
  here,
  circle('profile:work', { kind: 'computer', profile: 'work', named: true }),
  circle('home'),
  circle('old', { ended: true, removable: true, cloudId: 'c-old' }),
  circle('vps', { ...server, makeHome: true }),
  circle('signed-in:x', { kind: 'server', opens: false }),
  circle('pending:c-b', { waiting: true, cloudId: 'c-b' }),
  circle('theirs', { account: 'bo' }),
]

/** The rail's page, this computer's own page and a server's, each as it would ask. */
async function open(more: Partial<Parameters<typeof installRailChannels>[0]> = {}) {
  const { shell, openPage, inside } = createMemoryShell()
  setLocalOrigin('http://127.0.0.1:8799')
  const railPage = await openPage('http://127.0.0.1:8799/rail')
  const ownPage = await openPage('http://127.0.0.1:8799/')
  const serverPage = await openPage('https://office.example/')
  const facts = { circles: all as readonly Circle[], beside: false }
  const did: string[] = []
  const does = (what: string) => (id: string) => void did.push(`${what} ${id}`)
  const log = (line: string) => did.push(line)
  const done = <Outcome extends string>(what: string, outcome: Outcome) => {
    did.push(what)
    return { outcome }
  }
  const clicks = createPlaceSwitch({ changed: () => channels.changed(), log })
  const channels = installRailChannels({
    hub: shell.hub,
    askers: createRailAskers({
      isRail: ({ page }) => page === railPage,
      workspaceOnly: (handler) => handler,
      listsCircle: (id) => id === 'vps' || id === 'profile:work',
    }),
    circles: () => facts.circles,
    choices: () => ({ cloud: true, link: true, address: false, organization: false }),
    purchase: () => undefined,
    beside: () => facts.beside,
    clicks,
    open: {
      place: does('place'),
      workspace: does('workspace'),
      home: () => void did.push('home'),
      cloud: does('cloud'),
    },
    workspaces: {
      creatable: () => true,
      create: ({ name, color }) => ({ ...done(`make ${name} ${color}`, 'made'), id: 'new' }),
      rename: (id, name) => done(`call ${id} ${name}`, 'saved'),
      recolor: (id, color) => done(`paint ${id} ${color}`, 'saved'),
      remove: async (id) => done(`trash ${id}`, 'removed'),
    },
    forget: async (id) => does('forget')(id),
    rename: (_, name) => name !== '',
    removeCloud: () => async (id) => done(`hide ${id}`, 'removed'),
    pages: () => [ownPage, undefined, railPage],
    t: englishText.t,
    log,
    ...more,
  })
  const heard = () => inside(railPage).received.splice(0).length
  return {
    ...{ facts, did, clicks, channels, heard },
    rail: inside(railPage).call,
    own: inside(ownPage).call,
    server: inside(serverPage).call,
  }
}
const gone = /This place isn't here/

test('the rail’s page reads all places, this computer’s page those here, and neither what the app alone knows', async () => {
  const { rail, own, server, facts, did } = await open()
  const { places, add } = (await rail('workspaces:places')) as { places: Circle[]; add: object }
  assert.equal(places.length, all.length)
  assert.doesNotMatch(JSON.stringify(places), /c-old|"bo"/)
  assert.deepEqual(add, { cloud: true, link: true, address: false, organization: false, local: true })
  const nothing = { places: [], add: { cloud: false, link: false, address: false, organization: false } }
  assert.deepEqual(await own('workspaces:places'), { ...nothing, places: all.slice(0, 2) })
  assert.deepEqual(await server('workspaces:places'), nothing)
  facts.beside = true
  assert.deepEqual(await server('workspaces:places'), { ...nothing, beside: true })
  await own('workspaces:open', 'profile:work')
  assert.deepEqual(did, ['workspace work'])
  await assert.rejects(own('workspaces:open', 'home'), gone)
  await assert.rejects(server('workspaces:open', 'profile:work'), /workspaces:open is only available in this app's/)
})

test('a click opens what the list says of its circle, and nothing that isn’t on it', async () => {
  const { rail, server, did, facts } = await open()
  for (const id of ['home', 'profile:work', 'pending:c-b']) await rail('workspaces:open', id)
  const strange = ['signed-in:x', 'lab', 'profile:gone', 'https://home.example', ['home'], { toString: 'home' }]
  for (const id of strange) await assert.rejects(rail('workspaces:open', id), gone)
  await server('workspaces:this-computer', 'vps')
  facts.circles = [all[1] as Circle, circle('profile:default', { kind: 'computer', profile: 'default' })]
  await server('workspaces:this-computer')
  facts.circles = []
  await server('workspaces:this-computer')
  assert.deepEqual(did, [
    'place home',
    'workspace work',
    'cloud c-b',
    'place local',
    'workspace default',
    'place local',
  ])
})

test('a click shows at once, and one message tells of each change', async () => {
  const opened = Promise.withResolvers<void>()
  const open_ = { place: () => opened.promise, workspace() {}, home() {}, cloud() {} }
  const { rail, clicks, channels, heard, facts } = await open({ open: open_ })
  channels.changed()
  channels.changed()
  assert.equal(heard(), 1)
  const click = rail('workspaces:open', 'home')
  clicks.waking(true)
  const { switching } = (await rail('workspaces:places')) as { switching: object }
  assert.deepEqual([switching, heard()], [{ id: 'home', waking: true }, 2])
  opened.resolve()
  await click
  facts.beside = true
  channels.changed()
  assert.equal(heard(), 2)
})

test('a place of another account opens once that account is in use, unless a newer click came', async () => {
  const switched = Promise.withResolvers<void>()
  let outcome: { outcome: string; email?: string } = { outcome: 'sign-in', email: 'bo@example.com' }
  const { rail, did, facts } = await open({ switchAccount: () => switched.promise.then(() => outcome) })
  const old = rail('workspaces:open', 'theirs')
  await settle()
  await rail('workspaces:open', 'home')
  switched.resolve()
  assert.deepEqual(await old, outcome)
  outcome = { outcome: 'switched' }
  facts.circles = [circle('theirs', { account: 'bo' }), circle('theirs')]
  assert.deepEqual(await rail('workspaces:open', 'theirs'), outcome)
  const late = rail('workspaces:open', 'theirs')
  const newer = rail('workspaces:this-computer')
  await Promise.all([late, newer])
  // One that stood for the account itself.
  facts.circles = [circle('bo', { account: 'bo' })]
  await rail('workspaces:open', 'bo')
  assert.deepEqual(did, ['place home', 'place theirs', 'place local', 'home'])
})

test('a click while one account makes way for another opens its place for whoever has it then', async () => {
  const handedOver = Promise.withResolvers<void>()
  const asked: string[] = []
  const { rail, did, facts } = await open({
    accountHandedOver: () => handedOver.promise,
    async switchAccount(id) {
      asked.push(id)
      facts.circles = [here, circle('studio')]
      return { outcome: 'switched' }
    },
  })
  facts.circles = [here, circle('studio'), circle('acme')]
  const overtaken = rail('workspaces:open', 'acme')
  await rail('workspaces:open', 'local')
  const last = rail('workspaces:open', 'studio')
  await settle()
  assert.deepEqual([did.splice(0), asked], [['place local'], []])
  facts.circles = [here, circle('studio', { account: 'bo' }), circle('team', { aliases: ['acme'] })]
  handedOver.resolve()
  await Promise.all([overtaken, last])
  assert.deepEqual([did.splice(0), asked], [['place studio'], ['bo']])

  // The page hasn't heard yet that the account in use knows the same Cloud by another id.
  facts.circles = [here, circle('team', { aliases: ['acme'] })]
  await rail('workspaces:open', 'acme')
  assert.deepEqual(did, ['place team'])
})

test('places are renamed and removed only as their circles allow', async () => {
  const { rail, own, server, did } = await open()
  const outcome = async (answer: Promise<unknown>) => ((await answer) as { outcome: string }).outcome
  assert.equal(await outcome(rail('workspaces:remove', 'old')), 'removed')
  assert.equal(await outcome(own('workspaces:remove', 'vps')), 'removed')
  assert.deepEqual(did.splice(0), ['hide c-old', 'forget vps'])
  for (const id of ['home', 'c-old', 'pending:c-b', ['old']]) await assert.rejects(rail('workspaces:remove', id), gone)
  assert.deepEqual(
    [await outcome(rail('workspaces:rename', 'vps', 'Office')), await outcome(rail('workspaces:rename', 'vps', 7))],
    ['saved', 'name'],
  )
  await assert.rejects(rail('workspaces:rename', 'home', 'x'), gone)
  await assert.rejects(own('workspaces:remove', 'old'), /only available in this app's window/)
  await assert.rejects(server('workspaces:rename', 'vps', 'x'), /only available in this app's window/)

  const bare = await open({
    removeCloud: () => undefined,
    forget: async () => false,
    rename() {
      throw new Error('full disk')
    },
  })
  assert.equal(await outcome(bare.rail('workspaces:remove', 'old')), 'unsupported')
  assert.equal(await outcome(bare.rail('workspaces:remove', 'vps')), 'failed')
  assert.equal(await outcome(bare.rail('workspaces:rename', 'vps', 'x')), 'failed')
})

test('workspaces are made and changed from this app’s own pages, and a new one opens after the answer', async () => {
  const { rail, own, server, did } = await open()
  assert.deepEqual(await own('workspaces:local-new', ['x'], 7), { outcome: 'made', id: 'new' })
  assert.deepEqual(did.splice(0), ['make  null'])
  await settle()
  await rail('workspaces:local-edit', 'profile:work', { name: 'Office', color: 'rose' })
  await own('workspaces:local-edit', 'profile:work', { color: null })
  await own('workspaces:local-remove', 'profile:work')
  assert.deepEqual(did, ['workspace new', 'call work Office', 'paint work null', 'trash work'])
  for (const id of ['home', 'local', 'profile:../x'])
    await assert.rejects(rail('workspaces:local-edit', id, { name: 'x' }), gone)
  await assert.rejects(rail('workspaces:local-edit', 'profile:work', {}), gone)
  await assert.rejects(server('workspaces:local-new', 'x'), /only available in this app's window/)
  const full = await open({ workspaces: { creatable: () => false } as never })
  await assert.rejects(full.rail('workspaces:local-new', 'x'), /isn't something to add/)
})

test('only a server that is offered becomes the bots’ home', async () => {
  const { rail, own } = await open({ makeHome: (id) => ({ started: id }) })
  assert.deepEqual(await own('workspaces:home-offers'), ['vps'])
  assert.deepEqual(await own('workspaces:make-home', 'vps'), { started: 'vps' })
  await assert.rejects(rail('workspaces:make-home', 'home'), /can't be your bots' home/)
  const none = await open()
  assert.deepEqual(await none.own('workspaces:home-offers'), [])
  await assert.rejects(none.rail('workspaces:make-home', 'vps'), /can't be your bots' home/)
})
