import assert from 'node:assert/strict'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { launcherLink } from '../../app/links/app-links.ts'
import { createDesktopFolder } from './desktop-folder.ts'
import { createAppInstaller } from './installer.ts'
import type { LauncherSystem, Run } from './launcher-system.ts'
import { linuxLaunchers } from './linux-launchers.ts'
import { macosLaunchers } from './macos-launchers.ts'
import { type ShortcutFields, windowsLaunchers } from './windows-launchers.ts'

const [a, b, c] = ['A', 'B', 'C'].map((letter) => `la_${letter.repeat(16)}`) as [string, string, string]

/** Windows' shortcuts, kept as JSON. */
const shortcuts = {
  write(path: string, how: 'create' | 'replace', fields: ShortcutFields) {
    assert.equal(how, existsSync(path) ? 'replace' : 'create')
    writeFileSync(path, JSON.stringify(fields))
    return true
  },
  read: (path: string) => JSON.parse(readFileSync(path, 'utf8')),
}

/** What macOS' tools do, as far as anybody can tell afterwards. */
const macTools: Run = async (program, args) => {
  const to = program.endsWith('sips') ? args.at(-1) : args[3]
  writeFileSync(
    to ?? '',
    `${basename(program)} ${program.endsWith('sips') ? args[1] : readdirSync(args[4] ?? '').length}`,
  )
  return ''
}

type Platform = 'linux' | 'darwin' | 'win32'

/** A person's computer with an installer, which can start anew on what it left. */
function computer(t: TestContext, platform: Platform, { run = macTools }: { run?: Run } = {}) {
  const home = mkdtempSync(join(tmpdir(), 'launchers-'))
  t.after(() => rmSync(home, { recursive: true }))
  const [folder, desktop] = [join(home, 'state'), join(home, 'Desktop')]
  const work = join(folder, 'work')
  mkdirSync(desktop)
  const log: string[] = []
  const asked: string[] = []
  const folders = { running: '/data', listed: ['/data', '/work'] }
  const systems: Record<Platform, (program: string) => LauncherSystem> = {
    linux: (program) => linuxLaunchers({ dataHome: join(home, 'share'), command: [program, '--flag'] }),
    darwin: () => macosLaunchers({ home, work, hostBundleId: undefined, run }),
    win32: (executable) => windowsLaunchers({ appData: home, icons: join(folder, 'icons'), executable, shortcuts }),
  }
  const start = (program = '/opt/app') => {
    const system = systems[platform](program)
    const installer = createAppInstaller({
      system,
      available: true,
      folder,
      work,
      findDesktop: async () => {
        asked.push('desktop')
        return existsSync(desktop) ? desktop : undefined
      },
      dataDirs: { usual: '/data', running: () => folders.running, isListed: (dir) => folders.listed.includes(dir) },
      pictures: createMemoryShell().shell.pictures,
      trash: async (path) => rmSync(path, { recursive: true }),
      log: (line) => log.push(line),
    })
    return { ...installer, system }
  }
  const installer = start()
  const install = (id: string, name: string, desktopShortcut = false) =>
    installer.installApp({ id, name, desktopShortcut })
  const { system } = installer
  return {
    home,
    folder,
    desktop,
    folders,
    log,
    asked,
    start,
    installer,
    install,
    system,
    onDesktop: () => readdirSync(desktop).sort(),
    launchers: () => (existsSync(system.folder) ? readdirSync(system.folder).sort() : []),
    named: async () => (await installer.installedApps()).map(({ name }) => name),
  }
}

for (const platform of ['linux', 'darwin', 'win32'] as const)
  test(`${platform}: an app comes among the programs and on the Desktop, changes its name there, and goes`, async (t) => {
    const { installer, install, system, launchers, desktop, onDesktop, asked, named, folder } = computer(t, platform)
    const added = await install(a, 'Notes')
    assert.ok(added.ok && added.app.path)
    assert.deepEqual([await system.isOf(added.app.path, a), await system.isOf(added.app.path, b)], [true, false])
    await installer.removeFromDesktop(a)
    await installer.cleanup([a])
    assert.deepEqual([onDesktop(), asked], [[], []], 'nobody looks at the Desktop without need')

    const item = await installer.addToDesktop(a)
    assert.ok(item.ok && item.app.desktop)
    assert.deepEqual(onDesktop(), [`Notes${system.ending}`])
    for (const name of ['journal', 'Journal']) await install(a, name)
    assert.deepEqual([onDesktop(), await named(), launchers().length], [[`Journal${system.ending}`], ['Journal'], 1])

    // What the person deleted doesn't come back by itself.
    rmSync(join(desktop, `Journal${system.ending}`), { recursive: true })
    await install(a, 'Diary')
    assert.deepEqual(onDesktop(), [])
    assert.deepEqual(await installer.uninstallApp(a), { ok: true, removed: true })
    assert.deepEqual([launchers(), await named()], [[], []])
    assert.deepEqual(await installer.uninstallApp(a), { ok: true, removed: false })
    assert.deepEqual(
      readdirSync(folder).filter((name) => name !== 'icons'),
      ['installed.json'],
    )
  })

for (const platform of ['darwin', 'win32'] as const)
  test(`${platform}: a name that is somebody else's, in whatever letters, gets a number`, async (t) => {
    const { install, system, launchers, named } = computer(t, platform)
    mkdirSync(system.folder, { recursive: true })
    writeFileSync(join(system.folder, `Budget${system.ending}`), '{"args":""}')
    symlinkSync('/nowhere', join(system.folder, `Linked${system.ending}`))
    await Promise.all([install(a, 'Notes'), install(b, 'NOTES'), install(c, 'Budget')])
    assert.deepEqual(await named(), ['Notes', 'NOTES 2', 'Budget 2'])
    await install(c, 'Linked')
    await install(a, 'Notes')
    assert.deepEqual(await named(), ['Notes', 'NOTES 2', 'Linked 2'])
    assert.equal(launchers().length, 5)
  })

test('what the person put in a launcher’s place stays, and is told', async (t) => {
  const { install, installer, system, desktop, onDesktop, named } = computer(t, 'linux')
  const mine = join(system.folder, system.fileOf?.(b) ?? '')
  mkdirSync(system.folder, { recursive: true })
  writeFileSync(mine, '[Desktop Entry]\nName=Mine\n')
  assert.deepEqual(await install(b, 'Notes'), { ok: false, reason: 'taken' })
  symlinkSync('/nowhere', join(desktop, 'Notes.desktop'))
  const added = await install(a, 'Notes', true)
  assert.ok(added.ok && added.app.path)
  assert.deepEqual(onDesktop(), ['Notes 2.desktop', 'Notes.desktop'])

  for (const path of [added.app.path, join(desktop, 'Notes 2.desktop')])
    writeFileSync(path, readFileSync(path, 'utf8').replaceAll(a, c))
  assert.deepEqual([await named(), await installer.addToDesktop(a)], [[], { ok: false, reason: 'not-installed' }])
  const left = [added.app.path, join(desktop, 'Notes 2.desktop')]
  assert.deepEqual(await installer.uninstallApp(a), { ok: true, removed: true, left })
  assert.equal(readFileSync(mine, 'utf8'), '[Desktop Entry]\nName=Mine\n')
  for (const id of ['../x', '']) assert.deepEqual(await installer.uninstallApp(id), { ok: false, reason: 'invalid-id' })
})

test('a launcher that can’t be written leaves the one before, and nothing that is in the next one’s way', async (t) => {
  const { install, system, launchers, desktop, onDesktop, log } = computer(t, 'linux')
  const file = join(system.folder, system.fileOf?.(a) ?? '')
  mkdirSync(`${file}.${process.pid}.tmp`, { recursive: true })
  assert.deepEqual(await install(a, 'Notes'), { ok: false, reason: 'failed' })
  assert.ok(!existsSync(file) && log.some((line) => line.includes('could not install')))
  rmSync(`${file}.${process.pid}.tmp`, { recursive: true })
  assert.ok((await install(a, 'Notes', true)).ok)
  assert.deepEqual(launchers(), [basename(file)])

  const draft = `Journal.desktop.${process.pid}.tmp`
  mkdirSync(join(desktop, draft))
  const renamed = await install(a, 'Journal')
  assert.ok(renamed.ok && renamed.app.desktop)
  assert.deepEqual(onDesktop(), [draft, 'Notes.desktop'])
})

test('a clean-up takes the launchers of apps that are no more, and none of another data folder', async (t) => {
  const { install, installer, folders, named } = computer(t, 'linux')
  await install(a, 'First')
  folders.running = '/work'
  await install(b, 'Second')
  for (const unknown of [undefined, null, 'x']) assert.deepEqual(await installer.cleanup(unknown), [])
  folders.running = '/third'
  assert.deepEqual([await installer.cleanup([]), await named()], [[], ['First', 'Second']])
  folders.listed = ['/data']
  assert.deepEqual([await installer.cleanup([]), await named()], [[b], ['First']])
  folders.running = '/data'
  assert.deepEqual([await installer.cleanup([a]), await installer.cleanup([])], [[], [a]])
})

test('a list that can’t be read now is not written over; a damaged one begins anew', async (t) => {
  const { install, folder, named, log } = computer(t, 'linux')
  const list = join(folder, 'installed.json')
  mkdirSync(list, { recursive: true })
  await assert.rejects(install(a, 'Notes'), { code: 'EISDIR' })
  rmSync(list, { recursive: true })
  writeFileSync(list, '{not json')
  assert.ok((await install(a, 'Notes')).ok)
  assert.deepEqual([await named(), log.length], [['Notes'], 1])
})

test('where the desktop app was moved, its launchers start it all the same', async (t) => {
  const { install, start, system, desktop } = computer(t, 'linux')
  await install(a, 'Notes', true)
  await install(b, 'Budget')
  const moved = start('/new place/app')
  const inTheWay = join(desktop, `Notes.desktop.${process.pid}.tmp`)
  mkdirSync(inTheWay)
  assert.deepEqual(await moved.refreshTargets(), [b], 'one that can’t be written keeps no other back')
  rmSync(inTheWay, { recursive: true })
  assert.deepEqual([await moved.refreshTargets(), await moved.refreshTargets()], [[a], []])
  for (const [path, mode] of [
    [join(system.folder, system.fileOf?.(a) ?? ''), 0o644],
    [join(desktop, 'Notes.desktop'), 0o755],
  ] as const) {
    assert.match(
      readFileSync(path, 'utf8'),
      new RegExp(`^Exec="/new place/app" --flag "${launcherLink(a).replace('?', '\\?')}"$`, 'm'),
    )
    assert.equal(statSync(path).mode & 0o777, mode)
  }
})

test('Linux: two apps of one name have windows of their own kind, and so has one whose name panels can’t read', async (t) => {
  const { install, installer } = computer(t, 'linux')
  for (const [id, name] of [
    [a, 'Notes'],
    [b, 'Notes'],
    [c, 'Заметки'],
  ] as const)
    await install(id, name)
  const classes = await Promise.all([a, b, c].map(async (id) => Object(await installer.windowDetails(id)).windowClass))
  assert.deepEqual(classes, ['Notes', `zelk-app-${b}`, `zelk-app-${c}`])
})

test('macOS: the launcher is a whole application, with a picture where one can be made', async (t) => {
  const { install, system } = computer(t, 'darwin')
  await install(a, 'Tom & Jerry <3>')
  const file = (name: string) => join(system.folder, 'Tom & Jerry 3.app/Contents', name)
  assert.match(
    readFileSync(file('Info.plist'), 'utf8'),
    /<key>CFBundleName<\/key>\n {2}<string>Tom &amp; Jerry 3<\/string>/,
  )
  assert.equal(statSync(file('MacOS/launcher')).mode & 0o777, 0o755)
  const open = `/usr/bin/open -b 'com.marlzelk.app' '${launcherLink(a)}' 2>/dev/null || exec /usr/bin/open '${launcherLink(a)}'`
  assert.equal(readFileSync(file('MacOS/launcher'), 'utf8'), `#!/bin/sh\n${open}\n`)
  assert.equal(readFileSync(file('Resources/AppIcon.icns'), 'utf8'), 'iconutil 10')

  const poor = computer(t, 'darwin', { run: () => Promise.reject(new Error('no tools')) })
  assert.ok((await poor.install(a, 'Notes')).ok)
  assert.doesNotMatch(
    readFileSync(join(poor.system.folder, 'Notes.app/Contents/Info.plist'), 'utf8'),
    /CFBundleIconFile/,
  )
})

test('the Desktop is where the system says, and never the whole home folder', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'desktop-'))
  t.after(() => rmSync(home, { recursive: true }))
  for (const name of ['Desktop', 'Schreibtisch']) mkdirSync(join(home, name))
  const find = (said: string | undefined, platform: NodeJS.Platform = 'linux') =>
    createDesktopFolder({
      platform,
      home,
      named: () => said,
      run: async () => said ?? assert.fail(),
    })()
  const usual = join(home, 'Desktop')
  const answers: readonly (readonly [said: string | undefined, folder: string | undefined])[] = [
    [`${home}/Schreibtisch\n`, join(home, 'Schreibtisch')],
    [undefined, usual],
    [`${home}/\n`, usual],
    ['Desktop', usual],
    [`${home}/a\n${home}/b`, usual],
    [`${home}/gone`, undefined],
  ]
  for (const [said, folder] of answers) assert.equal(await find(said), folder, said)
  assert.deepEqual([await find(home, 'darwin'), await find(usual, 'win32')], [undefined, usual])
})
