import assert from 'node:assert/strict'
import { test } from 'node:test'
import { planOutputs, planShare } from './plan.ts'
import { THE_PERSONS } from './sync-state.ts'

/** Each by its content; the size and time go by that, so that an edit shows. */
const row = (sha256: string) => ({ sha256, size: sha256.length, mtimeMs: sha256.charCodeAt(0) })
const rows = (files: Record<string, string>) => new Map(Object.entries(files).map(([path, text]) => [path, row(text)]))
const here = (files: Record<string, string>) =>
  new Map(Object.entries(files).map(([path, text]) => [path, { ...row(text), file: `/home/${path}` }]))
const many = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, at) => [`${at}.txt`, 'a']))

test('what is here goes up over whatever a bot made of it, and a bot’s own files stay', () => {
  const plan = planShare({
    base: rows({ 'same.txt': 'a', 'edited.txt': 'b' }),
    pc: here({ 'bot-edited.txt': 'c', 'edited.txt': 'b2', 'new.txt': 'n', 'same.txt': 'a' }),
    cloud: rows({ 'same.txt': 'a', 'edited.txt': 'b', 'bot-edited.txt': 'bot', 'bot-only.txt': 'x' }),
  })
  assert.deepEqual(
    plan.uploads.map(({ path, baseSha256 }) => [path, baseSha256]),
    [
      ['bot-edited.txt', 'bot'],
      ['edited.txt', 'b'],
      ['new.txt', null],
    ],
  )
  assert.deepEqual([plan.deletes, plan.records, plan.ask], [[], [], false])
})

test('only what surely was here and is gone is removed from My Cloud', () => {
  const files = { 'gone.txt': 'a', 'busy.txt': 'a', 'link.txt': 'a', 'linked/inside.txt': 'a' }
  const plan = planShare({
    base: rows({ ...files, 'also-gone-there.txt': 'a' }),
    pc: new Map([
      ['busy.txt', { unsettled: true }],
      ['link.txt', { kept: true }],
    ]),
    cloud: rows({ ...files, 'gone.txt': 'newer' }),
    keptDirs: ['linked'],
  })
  assert.deepEqual(plan.deletes, [{ path: 'gone.txt', baseSha256: 'newer', size: 1 }])
  assert.deepEqual([plan.forgets, plan.uploads], [['also-gone-there.txt'], []])
})

test('a file whose name changes in the case of its letters alone arrives before the old name goes', () => {
  const plan = planShare({
    base: rows({ 'plan.md': 'a' }),
    pc: here({ 'Plan.md': 'a' }),
    cloud: rows({ 'plan.md': 'a' }),
  })
  assert.deepEqual([plan.uploads[0]?.path, plan.deletes[0]?.path, plan.ask], ['Plan.md', 'plan.md', false])
})

test('many files gone at once wait for the person, and so does the last one', () => {
  const cases: [number, number, boolean][] = [
    [40, 9, false],
    [40, 10, true],
    [50, 10, true],
    [51, 10, false],
    [1, 1, true],
  ]
  for (const [all, gone, ask] of cases) {
    const base = rows(many(all))
    const pc = here(Object.fromEntries(Object.entries(many(all)).slice(gone)))
    const plan = planShare({ base, pc, cloud: base })
    assert.deepEqual([plan.deletes.length, plan.ask], [gone, ask], `${gone} of ${all}`)
  }
})

test('a bot’s work comes beside what the person changed, and not again once they removed it', () => {
  const first = planOutputs({
    base: rows({ 'kept.md': 'a', 'old.md': 'b', 'draft.md': 'c', 'removed-here.md': 'd' }),
    pc: here({ 'kept.md': 'a', 'old.md': 'b', 'draft.md': 'mine', 'mine.md': 'mine' }),
    cloud: rows({
      'kept.md': 'a',
      'old.md': 'b2',
      'draft.md': 'c2',
      'new.md': 'n',
      'removed-here.md': 'd',
      'mine.md': 'x',
    }),
  })
  assert.deepEqual(
    first.downloads.map(({ path, replace, beside }) => [path, replace?.file, beside]),
    [
      ['old.md', '/home/old.md', false],
      ['draft.md', undefined, true],
      ['new.md', undefined, undefined],
      ['mine.md', undefined, true],
    ],
  )
  assert.deepEqual(first.records, [])

  // Once a version landed beside the draft, that is still the person's: the next one lands beside it, too.
  const base = new Map([['draft.md', { ...THE_PERSONS, sha256: 'c2' }]])
  const plan = (there: string) =>
    planOutputs({ base, pc: here({ 'draft.md': 'mine' }), cloud: rows({ 'draft.md': there }) })
  assert.deepEqual(plan('c2').downloads, [])
  assert.deepEqual(
    plan('c3').downloads.map(({ replace, beside }) => [replace, beside]),
    [[null, true]],
  )
  assert.equal(plan('mine').records.length, 1, 'both have the same now')
})
