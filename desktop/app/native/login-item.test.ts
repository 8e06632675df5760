import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { autostartEntry, createLinuxLoginEntry } from './login-entry-linux.ts'
import { createMacLoginEntry } from './login-entry-macos.ts'
import { createWindowsLoginEntry } from './login-entry-windows.ts'
import { createLoginItem, installLoginItem, type LoginEntry } from './login-item.ts'
import { createMadeUpSystemLogin } from './made-up-system-login.ts'

const folder = () => mkdtempSync(join(tmpdir(), 'login-item-'))
const installed = (entry: LoginEntry) => createLoginItem({ packaged: true, entry })

function linux({ appImage = '/home/me/Marlzelk.AppImage' } = {}) {
  const home = folder()
  const file = join(home, '.config/autostart/marlzelk.desktop')
  const start = () => installed(createLinuxLoginEntry({ home, args: ['--kiv-hidden'], env: { APPIMAGE: appImage } }))
  const text = () => readFileSync(file, 'utf8')
  return { item: start(), file, text }
}
const MARKED = /^X-Marlzelk-Lending=true$/m

test('Linux: the person’s file starts the app out of sight, and lending leaves it alone', () => {
  const { item, file, text } = linux({ appImage: '/home/me/50% $off/Marlzelk.AppImage' })
  item.choose(true)
  assert.match(text(), /^Exec="\/home\/me\/50%% \\\\\$off\/Marlzelk\.AppImage" --kiv-hidden$/m)
  assert.doesNotMatch(text(), MARKED)
  item.follow(true)
  item.follow(false)
  assert.equal(item.chosen(), true)
  item.choose(false)
  assert.deepEqual([item.chosen(), item.starts(), item.startedHidden()], [false, false, true])

  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, 'by hand')
  item.follow(true)
  item.follow(false)
  assert.equal(text(), 'by hand')
})

test('Linux: lending’s file is no choice of the person’s, and goes with lending', () => {
  const { item, text } = linux()
  item.follow(true)
  assert.match(text(), MARKED)
  for (const on of [false, true, false]) item.choose(on)
  assert.deepEqual([item.chosen(), item.starts()], [false, true])
  item.hold(true)
  item.follow(false)
  assert.equal(item.starts(), true)
  item.hold('yes')
  item.follow(false)
  assert.equal(item.starts(), false)

  // What the always-on home no longer needs goes on as lending's.
  item.homeAdd()
  item.homeRelease({ lending: true })
  assert.match(text(), MARKED)
  item.homeRelease()
  assert.equal(item.starts(), true)
  item.follow(false)
  item.homeAdd()
  item.homeRelease()
  assert.equal(item.starts(), false)
})

test('Linux: after an update that lies elsewhere, the new version starts at login, unless somebody changed the file', () => {
  const home = folder()
  const file = join(home, '.config/autostart/marlzelk.desktop')
  const version = (name: string) => createLinuxLoginEntry({ home, args: [], env: { APPIMAGE: `/home/me/${name}` } })
  version('none').renew()
  for (const begin of [() => version('old').choose(true), () => version('old').follow(true)]) {
    begin()
    const before = readFileSync(file, 'utf8')
    version('new').renew()
    assert.equal(readFileSync(file, 'utf8'), before.replace('/old ', '/new '))
    rmSync(file)
  }
  const byHand = autostartEntry(['/home/me/old'], 'person').replace('enabled=true', 'enabled=false')
  writeFileSync(file, byHand)
  version('new').renew()
  assert.equal(readFileSync(file, 'utf8'), byHand)
})

test('Linux: a file that the desktop’s own settings turned off starts nothing, and is turned off again after the always-on home', () => {
  for (const line of ['Hidden=true', 'X-GNOME-Autostart-enabled=false']) {
    const { item, file, text } = linux()
    item.choose(true)
    writeFileSync(file, `${text().replace('X-GNOME-Autostart-enabled=true\n', '')}${line}\n`)
    assert.deepEqual([item.chosen(), item.starts()], [false, false])
    const declined = item.homeAdd()
    assert.deepEqual([item.chosen(), item.starts()], [true, true])
    item.homeRelease({ declined, lending: true })
    item.follow(true)
    assert.deepEqual([item.chosen(), item.starts()], [false, false], 'lending doesn’t overrule the person')
  }
})

test('macOS: lending removes only the entry that it added itself', () => {
  const { system } = createMadeUpSystemLogin()
  const file = jsonFile(join(folder(), 'open-at-login.json'))
  const item = () => installed(createMacLoginEntry({ system, file }))
  item().follow(true)
  assert.deepEqual([item().chosen(), item().starts()], [false, true])
  item().follow(false)
  assert.equal(item().starts(), false)

  item().follow(true)
  item().choose(true)
  item().follow(false)
  assert.equal(item().chosen(), true)
  item().homeRelease({ lending: true })
  assert.equal(item().chosen(), false)
  system.set(false) // by the person, in the system's own list
  item().follow(false)
  system.set(true)
  assert.equal(item().chosen(), true)
})

test('Windows: lending and the person each have an entry, and the person’s "off" lasts', () => {
  const { system, entries, names } = createMadeUpSystemLogin()
  const file = jsonFile(join(folder(), 'open-at-login.json'))
  const item = () => installed(createWindowsLoginEntry({ system, file, args: [] }))
  item().follow(true)
  assert.deepEqual([...entries.values()], [{ name: 'app', args: ['--kiv-hidden'], enabled: true }])
  assert.equal(item().chosen(), true)
  entries.set('app', { name: 'app', args: ['--kiv-hidden'], enabled: false })
  assert.equal(item().chosen(), false)

  item().choose(true)
  item().follow(false)
  assert.deepEqual(names(), ['Marlzelk at login'])
  item().choose(false)
  item().follow(true)
  assert.deepEqual([names(), item().startedHidden()], [[], false])

  const declined = item().homeAdd()
  assert.deepEqual(names(), ['Marlzelk at login'])
  item().homeRelease({ declined, lending: true })
  assert.deepEqual(names(), [])
  item().choose(true)
  item().follow(true)
  assert.deepEqual(names(), ['Marlzelk at login', 'app'])
})

test('the switch in Settings turns on for "true" alone, and never in a build that isn’t installed', async () => {
  for (const packaged of [true, false]) {
    const { shell, inside, openPage } = createMemoryShell()
    const told: string[] = []
    const entry = createLinuxLoginEntry({ home: folder(), args: [], env: {} })
    const loginItem = createLoginItem({ packaged, entry })
    loginItem.whenChosen(() => told.push('chosen'))
    installLoginItem({ hub: shell.hub, guard: (_channel, run) => run, loginItem, changed: () => told.push('changed') })
    const page = inside(await openPage('http://127.0.0.1:8799/'))
    assert.deepEqual(await page.call('open-at-login:set', true), { available: packaged, on: packaged })
    assert.deepEqual(await page.call('open-at-login:set', 'yes'), { available: packaged, on: false })
    assert.deepEqual(await page.call('open-at-login:state'), { available: packaged, on: false })
    assert.deepEqual(told, ['chosen', 'changed', 'chosen', 'changed'])
  }
})
