import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import { guard } from '../../pages/senders/local-origin.ts'
import { installSettingsPlaces, type RailRow } from './settings-places.ts'

const here = { id: 'local', name: 'This computer', opens: true, active: true }
const studio = { id: 's', name: 'Studio', opens: true }
const others: RailRow[] = [
  { id: 'profile:1', name: 'Work', opens: true, profile: '1' },
  { id: 't', name: 'Elsewhere', opens: false },
  { id: 'a', name: 'Another account', opens: true, account: 'b' },
  { id: 'n', name: 'New Cloud', opens: true, cloudId: 'n' },
]

async function settings(rail: readonly RailRow[]) {
  const { shell, person, seen, inside, openPage } = createMemoryShell()
  const page = await openPage('http://127.0.0.1:8799/settings')
  const opened: string[] = []
  const sent: string[] = []
  const shown = { id: 'local', next: undefined as string | undefined }
  installSettingsPlaces({
    hub: shell.hub,
    desk: shell.desk,
    workspaceOnly: (handler) => guard((from) => from.page === page, 'not here', handler),
    mainWindow: () => shell.windows.holding(page),
    rail: () => rail,
    async open(id) {
      opened.push(id)
      shown.id = shown.next ?? id
    },
    shows: (id) => id === shown.id,
    openSettings: (name) => void sent.push(name),
  })
  const other = await openPage('https://other.example/')
  return { call: inside(page).call, fromOutside: inside(other).call, person, seen, opened, sent, shown }
}

test('Settings leads to another place, and there to the same page of its Settings', async () => {
  const { call, fromOutside, person, seen, opened, sent, shown } = await settings([here, studio, ...others])
  assert.equal(await call('settings:places'), 2)
  for (const channel of ['settings:places', 'settings:place-menu'])
    await assert.rejects(fromOutside(channel), /not here/)

  const cases: [page: unknown, landed: string | undefined, sends: string[]][] = [
    ['models', undefined, ['models']],
    ['../x', undefined, []],
    ['models', 'another', []],
  ]
  for (const [page, next, sends] of cases) {
    shown.next = next
    const closed = call('settings:place-menu', page)
    await until('the menu', () => seen.menu)
    assert.deepEqual(
      seen.menu?.map(({ label, checked }) => [label, checked]),
      [
        ['This computer', true],
        ['Studio', false],
      ],
    )
    await call('settings:place-menu', page)
    await person.choose('Studio')
    await closed
    assert.equal(opened.pop(), 's')
    assert.deepEqual(sent.splice(0), sends)
  }
  void call('settings:place-menu')
  await person.choose('This computer')
  assert.deepEqual(opened, [])
})

test('with nowhere else to go, there is no menu', async () => {
  const { call, seen } = await settings([here, ...others])
  await call('settings:place-menu')
  assert.equal(seen.menu, undefined)
})
