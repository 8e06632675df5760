import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { NoAnswerError, SyncAuthError } from '../../files-sync/sync-client.ts'
import { landChanges } from './land-changes.ts'

const OCTOBER = new Date(2026, 9, 27).getTime()

function copyAndFolder(t: TestContext) {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'landing-')))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const path = join(home, 'Plans')
  mkdirSync(path)
  const put = (name: string, text: string) => {
    mkdirSync(dirname(join(path, name)), { recursive: true })
    writeFileSync(join(path, name), text)
  }
  /** What bots made, by its path, with what they had read. */
  const changes = new Map<string, { readonly text: string; readonly read?: string }>()
  const asked: string[] = []
  const trashed: string[] = []
  const needs = {
    folderId: 'copy',
    folder: { id: 'plans', path, name: 'Plans', write: true },
    home,
    protectedPaths: [join(path, 'keys')],
    texts: {
      newFromCloud: 'new from My Cloud',
      nameNotSupported: 'no such name',
      gitProtected: 'Files inside .git',
      changeDamaged: 'damaged',
      diskFull: 'full',
    },
    known: new Map(),
    client: {
      async staged() {
        asked.push('list')
        return [...changes].map(([path, { text, read }]) => {
          const baseSha256 = read === undefined ? null : hash('sha256', read)
          return { id: path, path, sha256: hash('sha256', text), baseSha256 }
        })
      },
      async stagedFile(_: string, id: string, half: string, fits: (bytes: number) => boolean) {
        asked.push(id)
        const { text = '' } = changes.get(id) ?? {}
        if (!fits(text === 'huge' ? 2 ** 60 : text.length)) return false
        writeFileSync(half, text)
        return true
      },
      async stagedDone(_: string, id: string) {
        return { ok: changes.delete(id) }
      },
    },
    async trashItem(file: string) {
      trashed.push(readFileSync(file, 'utf8'))
      rmSync(file)
    },
    mayLand: async () => true,
    markDownloaded: async () => {},
  }
  const files = () =>
    Object.fromEntries(
      readdirSync(path, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => join(entry.parentPath, entry.name))
        .map((file) => [file.slice(path.length + 1), readFileSync(file, 'utf8')]),
    )
  return { home, path, put, changes, asked, trashed, needs, files }
}

test('what a bot may not do here live, it can’t do by way of the copy, and nothing of it is fetched', async (t) => {
  const { home, path, put, changes, asked, needs, files } = copyAndFolder(t)
  mkdirSync(join(home, 'outside'))
  symlinkSync(join(home, 'outside'), join(path, 'link'))
  put('keys/id', 'KEY')
  put('file', 'mine')
  const refused = {
    '.git/hooks/pre-commit': /^Files inside .git$/,
    '.GIT/config': /^Files inside .git$/,
    '.hg/hgrc': /^Files inside .hg/,
    'link/a.md': /^Symbolic links/,
    'keys/id': /cannot be accessed/,
    'file/a.md': /file is a file, not a folder/,
    '../a.md': /^no such name$/,
  }
  for (const [name, why] of Object.entries(refused)) {
    changes.clear()
    changes.set(name, { text: 'evil' }).set('fine.md', { text: 'fine' })
    const { kept, problem } = await landChanges(needs)
    assert.deepEqual([kept, [...changes.keys()]], [[], [name]])
    assert.ok(problem?.startsWith(`${name}: `))
    assert.match(problem?.slice(name.length + 2) ?? '', why)
  }
  assert.deepEqual(files(), { 'fine.md': 'fine', file: 'mine', 'keys/id': 'KEY' })
  assert.deepEqual([readdirSync(join(home, 'outside')), existsSync(join(path, '.git'))], [[], false])
  assert.deepEqual(new Set(asked), new Set(['list', 'fine.md']))

  changes.clear()
  for (const name of ['con.txt', 'notes.', 'aux/readme.md']) changes.set(name, { text: 'x' })
  const { problem } = await landChanges(needs, { platform: 'win32' })
  assert.deepEqual([problem, changes.size], ['con.txt: no such name', 3])

  asked.length = 0
  await landChanges({ ...needs, folder: { ...needs.folder, write: false } })
  assert.deepEqual(asked, [])
})

test('a change that doesn’t come keeps no other back, unless My Cloud is out of reach', async (t) => {
  const { changes, needs, files } = copyAndFolder(t)
  const { client } = needs
  changes.set('damaged.md', { text: 'whole' }).set('slow.md', { text: 'slow' })
  changes.set('huge.md', { text: 'huge' }).set('fine.md', { text: 'fine' })
  async function stagedFile(...[folder, id, half, fits]: Parameters<typeof client.stagedFile>) {
    if (id === 'slow.md') throw new NoAnswerError('cut off')
    const came = await client.stagedFile(folder, id, half, fits)
    if (id === 'damaged.md') writeFileSync(half, 'half')
    return came
  }
  const { problem } = await landChanges({ ...needs, client: { ...client, stagedFile } })
  assert.deepEqual(
    [problem, files(), [...changes.keys()]],
    ['damaged.md: damaged', { 'fine.md': 'fine' }, ['damaged.md', 'slow.md', 'huge.md']],
  )

  const tried: string[] = []
  const signedOut = {
    ...client,
    staged: async () => (tried.length ? Promise.reject(new SyncAuthError()) : client.staged()),
    async stagedFile(_: string, id: string): Promise<boolean> {
      tried.push(id)
      throw new SyncAuthError()
    },
  }
  assert.deepEqual(await landChanges({ ...needs, client: signedOut }), { kept: [], problem: null })
  assert.deepEqual(tried, ['damaged.md'])
})

test('whatever the person makes while a bot’s version comes stays, and that lands beside it once', async (t) => {
  const { put, changes, trashed, needs, files } = copyAndFolder(t)
  const { client } = needs
  put('plan.md', 'old')
  put('gone.md', 'old')
  rmSync(join(needs.folder.path, 'gone.md'))
  changes.set('plan.md', { text: 'bot’s', read: 'old' }).set('new.md', { text: 'bot’s' })
  changes.set('gone.md', { text: 'bot’s', read: 'old' })
  const whileItComes = {
    ...client,
    async stagedFile(...[folder, id, half, fits]: Parameters<typeof client.stagedFile>) {
      if (id !== 'gone.md') put(id, 'mine')
      return client.stagedFile(folder, id, half, fits)
    },
    // My Cloud doesn't hear that they have landed.
    stagedDone: async () => Promise.reject(new Error('busy')),
  }
  const now = () => OCTOBER
  assert.equal((await landChanges({ ...needs, client: whileItComes }, { now })).problem, 'plan.md: busy')
  const { kept, problem } = await landChanges(needs, { now })
  const beside = (name: string) => `${name} (new from My Cloud, 27 Oct 2026).md`
  assert.deepEqual(
    [kept, problem, trashed],
    [['plan', 'new', 'gone'].map((name) => ({ path: `${name}.md`, beside: beside(name), at: OCTOBER })), null, []],
  )
  const landed = Object.fromEntries(['plan', 'new', 'gone'].map((name) => [beside(name), 'bot’s']))
  assert.deepEqual(files(), { 'plan.md': 'mine', 'new.md': 'mine', ...landed })

  changes.set('plan.md', { text: 'second', read: 'old' })
  const [second] = (await landChanges(needs, { now })).kept
  assert.equal(second?.beside, 'plan (new from My Cloud, 27 Oct 2026 2).md')
})

test('a file whose accents the disk keeps apart is the one that the bot changed', async (t) => {
  const { put, changes, needs, files } = copyAndFolder(t)
  const here = (name: string) => name.normalize('NFD')
  put(here('Café/Résumé.md'), 'old')
  changes.set('Café/Résumé.md', { text: 'bot’s', read: 'old' }).set('Café/Über.md', { text: 'new' })
  assert.deepEqual(await landChanges(needs), { kept: [], problem: null })
  assert.deepEqual(files(), { [here('Café/Résumé.md')]: 'bot’s', [`${here('Café')}/Über.md`]: 'new' })
})

test('nothing takes the place of a document that the person has open', async (t) => {
  const { put, changes, trashed, needs, files } = copyAndFolder(t)
  const longest = `${'x'.repeat(251)}.odt`
  const notes = { 'letter.odt': '.~lock.letter.odt#', 'Report.docx': '~$port.docx', [longest]: '.~lock.other.odt#' }
  for (const [name, note] of Object.entries(notes)) {
    put(name, 'old')
    put(note, 'ana')
    changes.set(name, { text: 'bot’s', read: 'old' })
  }
  const { kept } = await landChanges(needs)
  assert.deepEqual(
    kept.map(({ path }) => path),
    ['letter.odt', 'Report.docx'],
  )
  assert.deepEqual(
    Object.keys(notes).map((name) => files()[name]),
    ['old', 'old', 'bot’s'],
  )
  assert.deepEqual([trashed, changes.size], [['old'], 0])
})

test('once the person pauses lending, nothing more lands, also of what is on its way', async (t) => {
  const { put, changes, needs, files } = copyAndFolder(t)
  put('second.md', 'old')
  changes
    .set('first.md', { text: 'bot’s' })
    .set('second.md', { text: 'bot’s', read: 'old' })
    .set('third.md', { text: 'x' })
  const mayLand = async () => needs.client.staged().then(({ length }) => length === 3)
  assert.deepEqual(await landChanges({ ...needs, mayLand }), { kept: [], problem: null })
  assert.deepEqual([files(), changes.size], [{ 'first.md': 'bot’s', 'second.md': 'old' }, 2])
})

test('where nothing can be thrown away, the old version stays and the bot’s lies beside it', async (t) => {
  const { put, changes, needs, files } = copyAndFolder(t)
  put('plan.md', 'old')
  changes.set('plan.md', { text: 'bot’s', read: 'old' })
  const trashItem = async () => Promise.reject(new Error('EACCES: permission denied, mkdir'))
  const { kept, problem } = await landChanges({ ...needs, trashItem })
  const [{ beside = '' } = {}] = kept
  assert.deepEqual([problem, changes.size, files()], [null, 0, { 'plan.md': 'old', [beside]: 'bot’s' }])
})
