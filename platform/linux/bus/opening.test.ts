import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import {
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { createOpening } from './opening.ts'
import { startOwnBus, until } from './own-bus.ts'
import { createSchemes } from './scheme.ts'
import { trash } from './trash.ts'

function freshFolder(t: TestContext, parent = tmpdir()) {
  const folder = mkdtempSync(join(parent, 'opening-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

test('links and paths reach the desktop as one argument; what nobody takes fails', async (t) => {
  const own = await startOwnBus(t)
  const folder = freshFolder(t)
  const opened = join(folder, 'opened')
  const env: NodeJS.ProcessEnv = { PATH: folder }
  const opening = createOpening({ bus: own.connect(), env })
  await assert.rejects(opening.openLink('mailto:ana@example.com'), /no way to open/)

  const stand = join(folder, 'xdg-open')
  writeFileSync(stand, `#!/bin/sh\ncase "$1" in *refused*) exit 3;; esac\nprintf '%s|' "$@" >> ${opened}\n`)
  chmodSync(stand, 0o755)
  await opening.openLink('mailto:ana@example.com?a=$(id)&b=`c` d')
  await assert.rejects(opening.openLink('mailto:refused@example.com'))
  await assert.rejects(opening.openLink('--help'))
  assert.equal(await opening.openPath(folder), '')
  assert.notEqual(await opening.openPath(join(folder, 'none')), '')
  assert.equal(readFileSync(opened, 'utf8'), `mailto:ana@example.com?a=$(id)&b=\`c\`%20d|${folder}|`)

  opening.reveal(stand)
  await until(() => readFileSync(opened, 'utf8').endsWith(`${folder}|${folder}|`))
  const shown: unknown[] = []
  await own.serve('org.freedesktop.FileManager1', {
    '/org/freedesktop/FileManager1': {
      name: 'org.freedesktop.FileManager1',
      methods: { ShowItems: { in: { items: 'as', id: 's' }, handler: ({ items }) => void shown.push(...items) } },
    },
  })
  opening.reveal(stand)
  await until(() => shown.length === 1)
  assert.deepEqual(shown, [pathToFileURL(stand).href])
})

test('a web address leads this user’s browser there, for which the app’s end waits, and no other user of this computer', async (t) => {
  const folder = freshFolder(t)
  const command = join(folder, 'command')
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\nprintf %s "$1" > ${command}\n`, { mode: 0o755 })
  const own = await startOwnBus(t)
  const link = 'https://example.com/?code=1'
  const opening = createOpening({ bus: own.connect(), env: { PATH: folder } })
  await opening.openLink(link)
  let mayEnd = false
  const followed = opening.linksFollowed().then(() => {
    mayEnd = true
  })
  const address = readFileSync(command, 'utf8')
  const browser = `fetch('${address}', { redirect: 'manual' }).then((answer) => console.log(answer.headers.get('location')))`
  const browse = async (first = '') =>
    (await promisify(execFile)(process.execPath, ['-e', first + browser])).stdout.trim()
  await new Promise(setImmediate)
  assert.equal(mayEnd, false)
  assert.equal(await browse(), link)
  await followed
  // Others may not reach into the folder of the runtime, so it starts as root.
  if (process.getuid?.() === 0) await assert.rejects(browse('process.setuid(65_534);'), /fetch failed/)
})

test('the trash keeps everything, under names of its own', async (t) => {
  const folder = freshFolder(t)
  const home = join(folder, 'Trash')
  const options = { home, uid: 7, now: () => new Date(2026, 0, 2, 3, 4, 5) }
  const item = join(folder, 'ä b.txt')
  for (const text of ['one', 'two']) {
    writeFileSync(item, text)
    await trash(item, options)
  }
  assert.equal(existsSync(item), false)
  assert.equal(readFileSync(join(home, 'files/ä b.txt'), 'utf8'), 'one')
  assert.equal(readFileSync(join(home, 'files/ä b.2.txt'), 'utf8'), 'two')
  const note = readFileSync(join(home, 'info/ä b.2.txt.trashinfo'), 'utf8')
  assert.equal(note, `[Trash Info]\nPath=${folder}/%C3%A4%20b.txt\nDeletionDate=2026-01-02T03:04:05\n`)

  writeFileSync(join(home, 'files/stray'), 'stray')
  mkdirSync(join(folder, 'stray'))
  await trash(join(folder, 'stray/'), options)
  assert.equal(readFileSync(join(home, 'files/stray'), 'utf8'), 'stray')
  assert.deepEqual(readdirSync(join(home, 'info')).sort(), [
    'stray.2.trashinfo',
    'ä b.2.txt.trashinfo',
    'ä b.txt.trashinfo',
  ])
  await assert.rejects(trash(join(folder, 'none'), options), { code: 'ENOENT' })

  writeFileSync(item, 'edited')
  const { size, mtimeMs } = statSync(item)
  await assert.rejects(trash(item, { ...options, as: { size, mtimeMs: mtimeMs - 1 } }), /has changed/)
  assert.equal(readFileSync(item, 'utf8'), 'edited')
  await trash(item, { ...options, as: { size, mtimeMs } })
  assert.equal(existsSync(item), false)
})

test('another disk has a trash of its own', async (t) => {
  const disk = '/dev/shm'
  const folder = freshFolder(t)
  if (!existsSync(disk) || statSync(disk).dev === statSync(folder).dev) return t.skip('there is one disk only')
  const uid = process.pid
  const away = freshFolder(t, disk)
  const item = join(away, 'file')
  writeFileSync(item, 'x')
  t.after(() => rmSync(join(disk, `.Trash-${uid}`), { recursive: true, force: true }))
  await trash(item, { home: join(folder, 'Trash'), uid, now: () => new Date() })
  const place = join(disk, `.Trash-${uid}`)
  assert.equal(readFileSync(join(place, 'files/file'), 'utf8'), 'x')
  assert.match(readFileSync(join(place, 'info/file.trashinfo'), 'utf8'), /^Path=opening-\w+\/file$/m)
  assert.deepEqual(readdirSync(join(folder, 'Trash/info')), [])

  if (process.getuid?.() !== 0) return
  chownSync(place, 65_534, 65_534)
  writeFileSync(item, 'x')
  await assert.rejects(trash(item, { home: join(folder, 'Trash'), uid, now: () => new Date() }), { code: 'EPERM' })
  assert.ok(existsSync(item), 'nobody else gets it')

  chownSync(place, 0, 0)
  t.mock.method(process as { getuid(): number }, 'getuid', () => uid)
  await trash(item, { home: join(folder, 'Trash'), uid, now: () => new Date() })
  assert.ok(!existsSync(item), 'where all is root’s, as on many disks that keep no owners')
})

test('a claimed scheme changes its own entries only, and only once', (t) => {
  const folder = freshFolder(t)
  const list = join(folder, 'mimeapps.list')
  const others =
    '# mine\n[Added Associations]\nx-scheme-handler/app=a.desktop\n\n[Default Applications]\ntext/html=b.desktop\n'
  writeFileSync(list, `${others}x-scheme-handler/app=old.desktop;\n[Removed Associations]\nc=d\n`)
  const log: string[] = []
  const { claimScheme } = createSchemes({
    entry: 'com.example.app',
    name: 'App',
    icon: 'app',
    command: ['/opt/run', 'my app', '--a="$1" 100%', 'back\\slash'],
    env: { XDG_DATA_HOME: folder, XDG_CONFIG_HOME: folder },
    log: (line) => log.push(line),
  })
  assert.equal(claimScheme('app'), true)
  assert.equal(
    readFileSync(list, 'utf8'),
    `${others}x-scheme-handler/app=com.example.app.desktop\n[Removed Associations]\nc=d\n`,
  )
  const entry = join(folder, 'applications/com.example.app.desktop')
  const exec = readFileSync(entry, 'utf8').match(/^Exec=(.*)$/m)?.[1]
  assert.equal(exec, String.raw`/opt/run "my app" "--a=\\"\\$1\\" 100%%" "back\\\\slash" %u`)

  const before = [statSync(list).ino, statSync(entry).ino]
  assert.equal(claimScheme('app'), true)
  assert.deepEqual([statSync(list).ino, statSync(entry).ino], before)

  rmSync(list)
  mkdirSync(list)
  assert.equal(claimScheme('app'), false)
  assert.equal(log.length, 1)
})
