import assert from 'node:assert/strict'
import { test } from 'node:test'
import { COPY_MAX_BYTES, copiedFolders, followPlan, planCopies } from './copy-plan.ts'
import { lentReport } from './lent-report.ts'

const GIB = 2 ** 30
const folder = (id: string) => ({ id, path: `/home/ana/${id}`, name: id, write: id === 'Plans' })
const isSame = (one: string, other: string) => one === other
const entry = {
  key: 'k',
  id: 'copy',
  pcPath: '/home/ana/Plans',
  name: 'Old name',
  deletes: 'keep' as const,
  addedAt: 1,
}

test('what fits is copied, the smallest first, and what has a copy keeps it', () => {
  const check = (bytes: number, more: object = {}) => ({ bytes, partial: false, refusal: null, ...more })
  const checks = new Map([
    ['two', check(2 * GIB)],
    ['one', check(GIB)],
    ['half', check(1.5 * GIB)],
    ['large', check(COPY_MAX_BYTES + 1)],
    ['home', check(0, { refusal: 'too-broad' })],
    ['endless', check(1, { partial: true })],
  ])
  const folders = [...checks.keys(), 'copied', 'unknown'].map(folder)
  const plan = (disk: { totalBytes: number; freeBytes: number }, growsTo?: number) =>
    Object.fromEntries(planCopies({ folders, copied: new Set(['copied']), checks, disk, growsTo }))
  const live = { large: 'too-big', home: 'refused', endless: 'too-big', unknown: 'refused', copied: 'copy' }
  const disk = { totalBytes: 10 * GIB, freeBytes: 5 * GIB }
  assert.deepEqual(plan(disk), { ...live, one: 'copy', half: 'copy', two: 'too-big' })
  assert.deepEqual(plan(disk, 20 * GIB), { ...live, one: 'copy', half: 'copy', two: 'copy' })
  assert.deepEqual(plan({ ...disk, freeBytes: 0 }), { ...live, one: 'too-big', half: 'too-big', two: 'too-big' })
})

test('a folder that the person shared becomes the lent one with all that was sent; one that is lent no more goes', () => {
  const [plans, notes] = [folder('Plans'), folder('Notes')]
  const former = { ...entry, key: 'f', lentId: 'gone', pcPath: '/home/ana/Gone' }
  const alone = { ...entry, key: 'a', pcPath: '/home/ana/Alone' }
  assert.deepEqual([...copiedFolders([entry, former], [plans, notes], isSame)], ['Plans'])
  const plan = new Map([plans, notes].map(({ id }) => [id, 'copy' as const]))
  const { shared, dropped } = followPlan({
    shared: [former, entry, alone],
    folders: [plans, notes],
    plan,
    isSame,
    now: 5,
  })
  const [linked, stays, added] = shared
  assert.deepEqual([dropped, stays], [[former], alone])
  assert.deepEqual(linked, { ...entry, lentId: 'Plans', write: true })
  const { key, ...made } = added ?? {}
  const about = { id: null, pcPath: '/home/ana/Notes', name: 'Notes', lentId: 'Notes', write: false }
  assert.deepEqual(made, { ...about, deletes: null, addedAt: 5 })

  const git = { repo: 'ana/plans', branch: null, head: null }
  const report = (more: Partial<Parameters<typeof lentReport>[0]>) =>
    lentReport({
      ...{ computerId: 'c', lendingId: 'l', hostname: 'x'.repeat(130), platform: 'linux', shared },
      ...{ folders: [plans, folder('Big')], plan: new Map([...plan, ['Big', 'too-big']]) },
      repositories: new Map([['Plans', git]]),
      ...more,
    })
  assert.deepEqual(report({}), {
    ...{ computerId: 'c', lendingId: 'l', name: 'x'.repeat(120), platform: 'linux' },
    folders: [
      { id: 'Plans', name: 'Plans', write: true, syncId: 'copy', git },
      { id: 'Big', name: 'Big', write: false, syncId: null, live: 'too-big' },
    ],
  })
  const nothing = { lendingId: undefined, folders: [], hostname: '', platform: 'aix' as const }
  assert.deepEqual(report(nothing), { computerId: 'c', name: 'Computer', folders: [] })
})
