import assert from 'node:assert/strict'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import type { LocalEntry } from '../../ground/saved-places/environments.ts'
import { acquireDataDirLease } from '../../this-computer/lease/data-dir-lease.ts'
import { childLeaseDir } from '../../this-computer/lease/delegation.ts'
import { createFolderPurge } from './purge-folder.ts'

/** A home folder with these folders in it, each with a file of the person's. */
function home({ own = '.marlzelk', folders }: { own?: string; folders: readonly string[] }) {
  const root = mkdtempSync(join(tmpdir(), 'purge-'))
  const file = (folder: string) => join(root, folder, 'chats', 'ember.json')
  for (const folder of [own, ...folders]) {
    mkdirSync(dirname(file(folder)), { recursive: true })
    writeFileSync(file(folder), '{}')
  }
  const entry = (folder: string): LocalEntry => ({
    id: folder,
    kind: 'local',
    name: folder,
    dataDir: join(root, folder),
  })
  const lines: string[] = []
  const facts = { running: own, switching: false, saved: [] as LocalEntry[] }
  const purge = createFolderPurge({
    places: { current: () => ({ environments: facts.saved, activeId: 'local' }) },
    defaultDir: () => join(root, own),
    runningDir: () => join(root, facts.running),
    switching: () => facts.switching,
    log: (line) => void lines.push(line),
  })
  return {
    root,
    facts,
    lines,
    entry,
    purge: (folder: string) => purge(entry(folder)),
    kept: (f: string) => existsSync(file(f)),
  }
}

test('a named folder goes with everything in it, and one that is gone already counts as deleted', async () => {
  const { root, purge, lines } = home({ folders: ['.marlzelk-work', '.marlzelk-other'] })
  assert.equal(await purge('.marlzelk-work'), undefined)
  assert.equal(await purge('.marlzelk-work'), undefined)
  assert.deepEqual([readdirSync(root).sort(), lines], [['.marlzelk', '.marlzelk-other'], []])
})

test('a folder that holds anybody else’s data stays, whatever it is called', async () => {
  const cases: { own?: string; folders: string[]; folder: string; saved?: string }[] = [
    { folders: ['Documents'], folder: 'Documents' },
    { folders: [], folder: '.marlzelk' },
    { folders: ['.marlzelk/.marlzelk-in'], folder: '.marlzelk/.marlzelk-in' },
    { own: '.marlzelk-all/data', folders: ['.marlzelk-all'], folder: '.marlzelk-all' },
    { folders: ['.marlzelk-profiles/work'], folder: '.marlzelk-profiles' },
    { folders: ['.marlzelk-profiles/.marlzelk-w'], folder: '.marlzelk-profiles/.marlzelk-w' },
    { folders: ['.marlzelk-clean'], folder: '.marlzelk-clean' },
    { own: '.marlzelk-mine/', folders: ['.marlzelk-mine-profiles/work'], folder: '.marlzelk-mine-profiles' },
    { folders: ['.marlzelk-a/b'], folder: '.marlzelk-a', saved: '.marlzelk-a/b' },
  ]
  for (const { own, folders, folder, saved } of cases) {
    const { purge, facts, entry, kept, lines, root } = home({ own, folders })
    facts.running = 'elsewhere'
    if (saved) facts.saved = [entry(folder), entry(saved)]
    assert.equal(await purge(folder), undefined, folder)
    assert.ok([...folders, own ?? '.marlzelk'].every(kept), folder)
    assert.deepEqual(lines, [`forget environment: purge skipped for ${join(root, folder)}`])
  }
})

test('a link neither hides what it leads to nor lets a purge through to it', async () => {
  const { root, purge, facts, kept } = home({ own: '.marlzelk-real/data', folders: ['Documents', '.marlzelk-real'] })
  symlinkSync(join(root, 'Documents'), join(root, '.marlzelk-link'))
  symlinkSync(root, join(root, 'again'))
  facts.running = 'elsewhere'
  assert.equal(await purge('.marlzelk-link'), undefined)
  assert.equal(await purge('again/.marlzelk-real'), undefined)
  facts.running = '.marlzelk-real/data'
  assert.equal(await purge('again/.marlzelk-real'), 'active')
  assert.ok(kept('Documents') && kept('.marlzelk-real/data'))
})

test('no folder goes in which a server works, or while the local server moves', async () => {
  const { root, purge, facts, kept } = home({ folders: ['.marlzelk-work/inner'] })
  facts.running = '.marlzelk-work/inner'
  assert.equal(await purge('.marlzelk-work'), 'active')
  facts.running = '.marlzelk'
  facts.switching = true
  assert.equal(await purge('.marlzelk-work'), 'busy')
  facts.switching = false
  const work = join(root, '.marlzelk-work')
  for (const folder of [work, join(work, 'inner'), childLeaseDir(work)]) {
    const lease = acquireDataDirLease(folder, { guardDelegatedChild: false })
    assert.equal(await purge('.marlzelk-work'), 'active', folder)
    lease.release()
  }
  assert.ok(kept('.marlzelk-work/inner'))
  assert.equal(await purge('.marlzelk-work'), undefined)
  assert.ok(!existsSync(work))
})

test('a folder that can’t be deleted is told of, and can be opened again', async (context) => {
  if (process.getuid?.() === 0) {
    // Nothing is closed to the superuser.
    process.seteuid?.('nobody')
    context.after(() => process.seteuid?.('root'))
  }
  const { root, purge, lines } = home({ folders: ['.marlzelk-work'] })
  const work = join(root, '.marlzelk-work')
  chmodSync(join(work, 'chats'), 0o500)
  context.after(() => chmodSync(join(work, 'chats'), 0o700))
  assert.equal(await purge('.marlzelk-work'), 'purge')
  assert.match(lines.join(), /^forget environment: purge failed \(.+\)$/)
  acquireDataDirLease(work).release()
})
