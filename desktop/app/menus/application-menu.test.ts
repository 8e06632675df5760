import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { MenuItem } from '../../../platform/desk.ts'
import type { EnvironmentEntry } from '../../ground/saved-places/environments.ts'
import { createNativeText, englishText } from '../../ground/words/native-text.ts'
import { type ApplicationMenu, buildApplicationMenu } from './application-menu.ts'

const cloud: EnvironmentEntry = { kind: 'remote', id: 'c', name: 'My Cloud', origin: 'https://cloud.example' }
const studio: EnvironmentEntry = { kind: 'remote', id: 's', name: 'Studio', origin: 'http://studio.example:8799' }
const folder: EnvironmentEntry = { kind: 'local', id: 'f', name: 'Office', dataDir: '/data/office' }

/** A menu that notes what its items ask for. */
function menu(given: Partial<ApplicationMenu> = {}) {
  const asked: unknown[] = []
  const note = (name: string) => (value?: unknown) => void asked.push(value === undefined ? name : [name, value])
  const bar = buildApplicationMenu({
    platform: 'linux',
    appName: 'Marlzelk',
    places: { environments: [cloud, studio, folder], activeId: 'local' },
    onSwitch: note('switch'),
    onForget: note('forget'),
    onConnect: note('connect'),
    onAddFromClipboard: note('add'),
    onOrganizationSignIn: note('organization'),
    onOpenSettings: note('settings'),
    settingsFile: { enabled: true, onOpen: note('open file'), onReload: note('reload file') },
    openAtLogin: { checked: false, onToggle: note('at login') },
    t: englishText.t,
    ...given,
  })
  const items = (title: string) => bar.find(({ label }) => label === title)?.items ?? []
  return { bar, items, asked, click: (title: string, row: number) => items(title)[row]?.click?.() }
}

/** A row as a person reads it: (•) is checked, [greyed out], {hidden}. */
const read = ({ kind, label, checked, enabled, visible }: MenuItem) => {
  if (kind === 'separator') return '-'
  const text = checked ? `• ${label}` : `${label}`
  if (visible === false) return `{${text}}`
  return enabled === false ? `[${text}]` : text
}

test('the File menu holds what macOS has under the app’s name', () => {
  const file = (given: Partial<ApplicationMenu>) => menu(given).items('File').map(read)
  const settings = ['Open settings file', 'Reload settings', '-']
  assert.deepEqual(file({ platform: 'win32' }), [...settings, 'Open at login', '-', 'Quit', '{Settings…}'])
  assert.deepEqual(file({ platform: 'win32', openAtLogin: undefined }), [...settings, 'Exit', '{Settings…}'])
  assert.deepEqual(file({ openAtLogin: undefined }), [...settings, 'Quit', '{Settings…}'])
  assert.deepEqual(file({ platform: 'darwin' }), ['Close Window'])

  const mac = menu({ platform: 'darwin', settingsFile: { enabled: false, onOpen() {}, onReload() {} } })
  assert.deepEqual(mac.items('Marlzelk').map(read), [
    'About Marlzelk',
    'Settings…',
    '[Open settings file]',
    '[Reload settings]',
    'Open at login',
    '-',
    'Hide Marlzelk',
    'Hide Others',
    'Show All',
    '-',
    'Quit Marlzelk',
  ])
  mac.click('Marlzelk', 1)
  mac.click('Marlzelk', 4)
  assert.deepEqual(mac.asked, ['settings', ['at login', true]])
})

test('the Server menu lists this computer and every saved place, with where it is', () => {
  const here = menu({ sublabels: { c: 'Always on' }, onAddCloud() {} })
  assert.deepEqual(here.items('Server').map(read), [
    '• This computer',
    'My Cloud — Always on',
    'Studio — studio.example:8799',
    'Office — /data/office',
    'Add a Cloud…',
    '-',
    'Sign in to an organization…',
    'Connect to another computer…',
    'Add a server from the copied link',
    '[Forget this server…]',
  ])
  here.click('Server', 0)

  const away = menu({ places: { environments: [studio], activeId: 's' }, localPlace: false })
  assert.deepEqual(away.items('Server').map(read), [
    '• Studio — studio.example:8799',
    '-',
    'Sign in to an organization…',
    'Connect to another computer…',
    'Add a server from the copied link',
    'Forget “Studio”…',
  ])
  const guest = menu({ isRemoteClient: true })
  assert.deepEqual(guest.items('Server').map(read), ['Sign in to an organization…'])
  away.click('Server', 0)
  away.click('Server', 5)
  assert.deepEqual(
    [here.asked, away.asked],
    [
      [['switch', 'local']],
      [
        ['switch', 's'],
        ['forget', 's'],
      ],
    ],
  )
})

test('who uses this computer, and what stops them, is in the menu as long as anybody may', () => {
  const lent = [{ label: 'My Cloud can use this computer', enabled: false }, { label: 'Pause' }]
  assert.deepEqual(menu({ lent }).items('This computer').map(read), ['[My Cloud can use this computer]', 'Pause'])
  assert.equal(
    menu().bar.some(({ label }) => label === 'This computer'),
    false,
  )
})

test('once My Cloud is home, the Server menu leads to other servers and back, or is left out', () => {
  const home = { origin: 'https://cloud.example', onBack() {} }
  const server = (environments: EnvironmentEntry[], activeId: string) =>
    menu({ home, places: { environments, activeId } }).items('Server').map(read)
  assert.deepEqual(server([cloud, folder], 'c'), [])
  assert.deepEqual(server([cloud, studio, folder], 'c'), [
    '[Back to My Cloud]',
    '-',
    'Studio — studio.example:8799',
    '-',
    'Add a server from the copied link',
    '[Forget this server…]',
  ])
  assert.deepEqual(server([cloud, studio], 's'), [
    'Back to My Cloud',
    '-',
    '• Studio — studio.example:8799',
    '-',
    'Add a server from the copied link',
    'Forget “Studio”…',
  ])
})

test('every item has its words on every system, and they are the person’s', () => {
  const texts = (items: readonly MenuItem[]): string[] =>
    items.flatMap(({ kind, label = '', items: below = [] }) => (kind === 'separator' ? [] : [label, ...texts(below)]))
  for (const platform of ['darwin', 'win32', 'linux'] as const) {
    const words = texts(menu({ platform }).bar)
    assert.deepEqual(
      words.filter((text) => !text || text.startsWith('native.')),
      [],
    )
  }
  const { t } = createNativeText({ saved: 'pt-br' })
  assert.deepEqual(
    menu({ t }).bar.map(({ label }) => label),
    ['Arquivo', 'Editar', 'Servidor', 'Exibir', 'Janela'],
  )
})
