import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { FileAction, JobGrant, SharedFolder, SharedOperation } from '../job.ts'
import { personalSecretPaths } from './boundary/personal-secrets.ts'
import { walk } from './boundary/walk.ts'
import { sha256 } from './files/change-file.ts'
import { openSharedFile } from './files/shared-file.ts'
import { createLentPrograms } from './programs/lent-programs.ts'
import { PROTECTED, STOPPED } from './refusal.ts'
import { doSharedOperation } from './shared-computer-access.ts'
import { createProcessGroups } from './terminal/process-groups.ts'

const LINK = 'Symbolic links cannot be followed in shared folders'
const GIT =
  'Files inside .git cannot be changed through a shared folder: git runs commands from its configuration and hooks'
const HOME = /^The home folder's hidden files, Library and AppData cannot be changed/
const OUTSIDE = 'Use a relative path inside the shared folder'

/** A person's computer with these files in the home folder, which is lent with editing. */
function openHome(t: TestContext, files: Readonly<Record<string, string | Uint8Array>> = {}) {
  const disk = realpathSync(mkdtempSync(join(tmpdir(), 'lent-')))
  t.after(() => rmSync(disk, { recursive: true }))
  const home = join(disk, 'home')
  mkdirSync(home)
  const put = (path: string, content: string | Uint8Array = '') => {
    mkdirSync(dirname(join(home, path)), { recursive: true })
    writeFileSync(join(home, path), content)
  }
  for (const [path, content] of Object.entries(files)) put(path, content)
  const lend = (path: string, more: Partial<SharedFolder> = {}) => ({
    id: 'it',
    name: 'it',
    path,
    write: true,
    ...more,
  })

  async function ask(
    action: SharedOperation['action'],
    path?: string,
    more: Partial<SharedOperation> = {},
    { folder = lend(home), signal = new AbortController().signal, ...grant }: Partial<JobGrant> & Wishes = {},
  ) {
    const operation = { computer_id: 'grant', folder_id: 'it', action, path, ...more }
    const groups = createProcessGroups({ tell() {} })
    const protectedPaths = [join(home, '.marlzelk'), ...personalSecretPaths(home)]
    const { content, isError } = await doSharedOperation(
      { grant: { enabled: true, terminal: false, folders: [folder], ...grant }, operation, home, protectedPaths },
      {
        signal,
        groups,
        programs: createLentPrograms({ groups, shellPath: async () => undefined }),
        shellPath: async () => undefined,
      },
    )
    const [item] = content
    assert.ok(item?.type === 'text')
    return isError ? item.text : JSON.parse(item.text)
  }
  const read = (path: string) => readFileSync(join(home, path), 'utf8')
  return { disk, home, put, read, lend, ask }
}
interface Wishes {
  folder?: SharedFolder
  signal?: AbortSignal
}

test('a bot reads, makes, changes and deletes files in a lent folder, and learns each time what they hold now', async (t) => {
  const { home, ask, read } = openHome(t, { 'notes/plan.md': '\uFEFFkeep\nWhere: Mac\nkeep\n', 'notes/empty': '' })
  const seen = await ask('read_file', 'notes/plan.md')
  assert.deepEqual([seen.content, seen.encoding, seen.bytes], ['\uFEFFkeep\nWhere: Mac\nkeep\n', 'utf8', 24])

  const edit = { old_text: 'Where: Mac', new_text: 'Where: Cloud', expected_sha256: seen.sha256 }
  const edited = await ask('edit_file', 'notes/plan.md', edit)
  assert.equal(read('notes/plan.md'), '\uFEFFkeep\nWhere: Cloud\nkeep\n')
  assert.deepEqual([edited.written, edited.sha256], [true, (await ask('read_file', './notes//plan.md')).sha256])

  await ask('write_file', 'a/b/c/new.txt', { content: 'eHg=', encoding: 'base64' })
  await ask('append_file', 'a/b/log', { content: 'one\n' })
  const appended = await ask('append_file', 'a/b/log', { content: 'two\n' })
  assert.deepEqual([read('a/b/c/new.txt'), read('a/b/log'), appended.bytes], ['xx', 'one\ntwo\n', 8])
  await ask('write_file', 'a/b/log', { content: 'short', expected_sha256: appended.sha256 })
  assert.equal(read('a/b/log'), 'short')

  const { sha256 } = await ask('read_file', 'notes/empty')
  assert.deepEqual(await ask('delete_file', 'notes/empty', { expected_sha256: sha256 }), { deleted: true })
  assert.deepEqual(readdirSync(join(home, 'notes')), ['plan.md'])
})

test('what can not be done is refused in words, and leaves everything as it was', async (t) => {
  const old = 'keep aaa\n'
  const { disk, home, put, ask, lend } = openHome(t, {
    'notes/a.md': old,
    taken: old,
    binary: new Uint8Array([255, 0]),
  })
  const big = new Uint8Array(2 * 1024 * 1024 + 1)
  put('big', big)
  put('twice', old)
  linkSync(join(home, 'twice'), join(home, 'notes/twice'))
  writeFileSync(join(disk, 'outside'), old)
  symlinkSync(join(disk, 'outside'), join(home, 'link'))
  symlinkSync(disk, join(home, 'notes/up'))
  execFileSync('mkfifo', [join(home, 'pipe')])
  const before = execFileSync('ls', ['-lR', disk], { encoding: 'utf8' })
  const half = 'a\ud83d'
  const known = { expected_sha256: sha256(Buffer.from(old)) }
  const tooMuch = { content: 'x'.repeat(262_145) }

  const cases: [FileAction, string, Partial<SharedOperation>, string | RegExp][] = [
    ['read_file', '../outside', {}, OUTSIDE],
    ['read_file', join(disk, 'outside'), {}, OUTSIDE],
    ['read_file', 'C:notes', {}, OUTSIDE],
    ['read_file', 'x\0', {}, OUTSIDE],
    ['read_file', 'link', {}, LINK],
    ['read_file', 'notes/up/outside', {}, LINK],
    ['write_file', 'notes/up/new/file', { content: '' }, LINK],
    ['delete_file', 'link', known, LINK],
    ['write_file', 'taken/inside.md', { content: '' }, 'taken is a file, not a folder'],
    ['read_file', 'big', { encoding: 'base64' }, 'Only regular, single-link files up to 2 MiB can be shared'],
    ['read_file', 'twice', {}, 'Only regular, single-link files up to 2 MiB can be shared'],
    ['read_file', 'pipe', {}, 'Only regular, single-link files up to 2 MiB can be shared'],
    ['delete_file', 'notes', known, 'Only regular, single-link files up to 2 MiB can be shared'],
    ['list_files', 'taken', {}, /^ENOTDIR/],
    ['edit_file', 'none', { old_text: 'a', new_text: 'b' }, /^ENOENT.*'none'$/],
    ['write_file', 'taken', { content: '' }, /^EEXIST.*'taken'$/],
    ['write_file', 'new/a', {}, 'Give file content to write'],
    ['write_file', 'new/a', tooMuch, 'A file written here is limited to 256 KiB'],
    ['append_file', 'new/a', tooMuch, 'Content appended at once is limited to 256 KiB'],
    ['write_file', 'new/a', { content: half }, 'content holds half a character: give the text whole'],
    ['write_file', 'new/a', { content: '%', encoding: 'base64' }, 'content is not valid base64'],
    ['write_file', 'new\u202egpj.exe', { content: '' }, /^New names cannot hold/],
    ['write_file', 'new\n/a', { content: '' }, /^New names cannot hold/],
    ['edit_file', 'taken', { old_text: half, new_text: '' }, 'old_text holds half a character: give the text whole'],
    ['edit_file', 'taken', { old_text: 'aa', new_text: 'b' }, /^old_text occurs more than once/],
    ['edit_file', 'taken', { old_text: 'A', new_text: 'b' }, /^old_text was not found/],
    ['edit_file', 'binary', { old_text: '\0', new_text: 'b' }, /^edit_file changes text files only/],
    ['delete_file', 'taken', {}, /^Read the file first and pass its sha256/],
    ...(['write_file', 'edit_file', 'append_file', 'delete_file'] as const).map((action): (typeof cases)[number] => [
      action,
      'taken',
      { content: 'x', old_text: 'keep', new_text: 'x', expected_sha256: 'f'.repeat(64) },
      'File changed since it was read. Read it again first.',
    ]),
    ['append_file', 'new', { content: 'x', ...known }, 'File changed since it was read. Read it again first.'],
  ]
  for (const [action, path, more, refusal] of cases) {
    const said = await ask(action, path, more)
    if (typeof refusal === 'string') assert.equal(said, refusal, `${action} ${path}`)
    else assert.match(said, refusal, `${action} ${path}`)
  }

  for (const [more, refusal] of [
    [{ enabled: false }, 'Computer sharing is off'],
    [{ folders: [] }, 'This folder has not been shared with this server'],
    [{ folder: lend(home, { write: false }) }, 'This folder is read-only'],
    [{ folder: lend(join(home, 'notes/up')) }, 'Shared folder moved. Choose it again in Settings.'],
    [{ folder: lend(join(home, 'notes'), { drive: true }) }, 'The drive of this folder is not there'],
    [{ signal: AbortSignal.abort() }, STOPPED],
  ] as const)
    assert.equal(await ask('write_file', 'new/deep/file', { content: '' }, more), refusal)
  assert.equal(await ask('run_command', '', { command: 'ls' }), 'Terminal access is not enabled for this server')
  assert.equal(execFileSync('ls', ['-lR', disk], { encoding: 'utf8' }), before)
})

test('keys, sign-ins and the app’s own data are out of reach in a lent home folder, whether or not they are there yet', async (t) => {
  const { home, ask, lend, put } = openHome(t, {
    '.ssh/id_ed25519': 'KEY',
    'snap/firefox/common/key4.db': 'KEY',
    '.cache/mozilla/firefox/ana/cache2/entries/A1': 'My account',
    'notes/plan.md': 'plan',
    '.config/app/settings': 'a=1',
    'Library/Mail/rules': '',
  })
  symlinkSync(join(home, 'vault'), join(home, '.aws'))
  for (const path of ['.ssh/id_ed25519', 'snap/firefox/common/key4.db', '.cache/mozilla/firefox/ana/cache2/entries/A1'])
    assert.equal(await ask('read_file', path), PROTECTED)
  put('.marlzelk/config.json', 'KEY')
  assert.equal(await ask('read_file', '.marlzelk/config.json'), PROTECTED, 'it came after lending began')
  assert.equal(await ask('list_files', '.ssh'), PROTECTED)
  const { entries } = await ask('list_files')
  assert.deepEqual(Object.fromEntries(entries.map(({ name, type }: Record<string, string>) => [name, type])), {
    '.aws': 'blocked-link',
    '.cache': 'directory',
    '.config': 'directory',
    '.marlzelk': 'protected',
    '.ssh': 'protected',
    Library: 'directory',
    notes: 'directory',
    snap: 'protected',
  })
  assert.equal((await ask('read_file', '.config/app/settings')).content, 'a=1')

  // Through the home folder, and through a disk that holds it.
  const ways: [SharedFolder, string][] = [
    [lend(home, { home: true }), ''],
    [lend(dirname(home)), 'home/'],
  ]
  for (const [folder, way] of ways) {
    const write = (path: string) => ask('write_file', way + path, { content: '' }, { folder })
    for (const path of ['.bash_aliases', '.config/app/new', 'library/LaunchAgents/x', 'AppData/x'])
      assert.match(await write(path), HOME, path)
    assert.equal(await write('vault/credentials'), PROTECTED, 'a link from .aws leads there')
    assert.equal(await write('bin/ls'), PROTECTED)
    assert.ok((await write(`Documents/${way}plan.txt`)).written)
  }

  // Whoever lends such a folder by itself means it.
  const folder = lend(join(home, '.config'))
  assert.ok((await ask('write_file', 'app/new', { content: '' }, { folder })).written)
  for (const path of ['autostart/a.desktop', 'AutoStart/a.desktop', 'autostart'])
    assert.equal(await ask('write_file', path, { content: '' }, { folder }), PROTECTED)
  assert.ok(!existsSync(join(home, '.config/autostart')))
})

test('no file that a bot writes has git or its kin run a command', async (t) => {
  const { home, ask, lend } = openHome(t, { 'repo/.git/config': '', 'tree/HEAD': '', 'tree/commondir': '' })
  const write = (path: string, folder?: SharedFolder) =>
    ask(
      'write_file',
      path,
      { content: '[core]\n\tfsmonitor = touch pwned\n\tbare = false\n\tworktree = .' },
      { folder },
    )
  for (const path of ['x/objects/k', 'x/refs/k', 'x/config', 'repo/.gitignore']) assert.ok((await write(path)).written)
  for (const path of ['x/HEAD', 'tree/config', 'repo/.git/hooks/post-commit', 'new/.GIT/config', 'new/.git'])
    assert.equal(await write(path), GIT, path)
  assert.equal(await write('config', lend(join(home, 'repo/.git'))), GIT)
  assert.match(await write('x/.hg/hgrc'), /^Files inside .hg cannot be changed/)
  assert.equal((await ask('read_file', 'repo/.git/config')).content, '')
  assert.throws(() => execFileSync('git', ['status'], { cwd: join(home, 'x'), stdio: 'ignore' }))
  assert.deepEqual(readdirSync(join(home, 'x')).sort(), ['config', 'objects', 'refs'])
})

test('large answers stay within what servers take', async (t) => {
  const { put, ask } = openHome(t, { quotes: '"'.repeat(1_049_600), whole: new Uint8Array(2 * 1024 * 1024) })
  assert.match(await ask('read_file', 'quotes'), /^This file is too big to read as text/)
  for (const [path, bytes] of [
    ['quotes', 1_049_600],
    ['whole', 2_097_152],
  ] as const)
    assert.equal((await ask('read_file', path, { encoding: 'base64' })).bytes, bytes)
  for (let n = 0; n < 200; n += 1) put(`many/${n}`)
  assert.equal((await ask('list_files', 'many')).truncated, false)
  put('many/more')
  const { entries, truncated } = await ask('list_files', 'many')
  assert.deepEqual([entries.length, truncated], [200, true])
})

test('what is swapped while a file is opened leads nowhere', (t) => {
  const { disk, home, put, lend } = openHome(t, { 'notes/plan.md': 'plan' })
  mkdirSync(join(disk, 'secret'))
  writeFileSync(join(disk, 'secret/plan.md'), 'KEY')
  const notes = join(home, 'notes')
  const cases: [() => void, string][] = [
    [() => put('notes/plan.md', 'other'), 'The file changed while opening it; retry after inspecting the folder'],
    [() => symlinkSync(join(disk, 'secret'), notes), LINK],
  ]
  for (const [swap, message] of cases) {
    const held = readFileSync(join(notes, 'plan.md'), 'utf8')
    let looked = false
    const look = () => {
      const way = walk(lend(home), 'notes/plan.md')
      if (looked) return way
      looked = true
      renameSync(notes, `${notes}${Math.random()}`)
      swap()
      assert.equal(readFileSync(way.target, 'utf8'), held)
      return way
    }
    using file = openSharedFile(look, 'change')
    assert.throws(file.read, { message })
  }
})

test('where the disk takes no more, a file keeps what it held, and no half of a new one stays', async (t) => {
  const old = 'old '.repeat(100)
  const { home, ask, read } = openHome(t, { 'plan.md': old })
  const limit = (bytes: number | 'unlimited') =>
    execFileSync('prlimit', ['--pid', `${process.pid}`, `--fsize=${bytes}:`])
  const ignore = () => {}
  process.on('SIGXFSZ', ignore)
  t.after(() => process.off('SIGXFSZ', ignore))
  limit(5_000)
  try {
    const content = 'new '.repeat(10_000)
    const expected_sha256 = sha256(Buffer.from(old))
    assert.match(await ask('write_file', 'plan.md', { content, expected_sha256 }), /^EFBIG/)
    assert.match(await ask('append_file', 'plan.md', { content }), /^EFBIG/)
    assert.match(await ask('write_file', 'more.md', { content }), /^EFBIG/)
  } finally {
    limit('unlimited')
  }
  assert.equal(read('plan.md'), old)
  assert.deepEqual(readdirSync(home), ['plan.md'])
})
