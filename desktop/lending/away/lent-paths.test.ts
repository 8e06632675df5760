import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Sender } from '../../../platform/hub.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { LentFolder, LentNow } from '../../files-sync/lent-copies/lending.ts'
import { lentPathRows } from './lent-paths.ts'
import { type AskedPath, lookAtPath } from './look-at-path.ts'

function cloudPage(t: TestContext) {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'lent-paths-')))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  for (const folder of ['Projects/site', 'Projects/keys', 'Private']) mkdirSync(join(home, folder), { recursive: true })
  for (const file of ['Projects/site/index.md', 'Projects/keys/id', 'Private/diary.md'])
    writeFileSync(join(home, file), '')
  symlinkSync(join(home, 'Projects/site'), join(home, 'Projects/alias'))
  symlinkSync(join(home, 'Private'), join(home, 'Projects/out'))
  const projects: LentFolder = { id: 'p', path: join(home, 'Projects'), name: 'Projects', write: false }
  const lend = (...folders: readonly LentFolder[]): LentNow => ({
    lendingId: `lending ${folders.length}`,
    folders,
    protectedPaths: [join(home, 'Projects/keys')],
  })
  const facts = {
    lent: lend(projects) as LentNow | undefined,
    isCloud: true,
    picked: undefined as string | undefined,
    lends: true,
    look: async (asked: AskedPath) => lookAtPath(asked),
  }
  const done: string[] = []
  const clock = createMadeUpClock()
  const rows = lentPathRows({
    cloudAsking: async () =>
      facts.isCloud
        ? {
            lending: () => facts.lent,
            async lend(path) {
              const folder = { id: 'new', path, name: basename(path), write: false }
              done.push(`lend ${folder.name}`)
              if (facts.lends) facts.lent = lend(projects, folder)
              return facts.lends ? folder : undefined
            },
          }
        : undefined,
    look: (asked) => facts.look(asked),
    async choose() {
      done.push('choose')
      return facts.picked
    },
    desk: {
      reveal: (path) => void done.push(`reveal ${path.slice(home.length + 1)}`),
      async openPath(path) {
        done.push(`open ${path.slice(home.length + 1)}`)
        return ''
      },
    },
    clock,
  })
  const ask = async (verb: string, path?: unknown) =>
    rows.find(({ channel }) => channel === `lent-path:${verb}`)?.answer({} as Sender, path)
  return { home, facts, done, clock, ask, lend, projects }
}

test('a page reaches only what is lent to its Cloud now, and hears no more of anything else', async (t) => {
  const { home, facts, done, ask, lend, projects } = cloudPage(t)
  const at = (path: string) => join(home, path)
  for (const path of ['Projects', 'Projects/site/index.md', 'Projects/alias/index.md'])
    assert.equal(await ask('has', at(path)), true, path)
  const not = [
    ...['', 'Private/diary.md', 'Projects/out', 'Projects/out/diary.md', 'Projects/../Private', 'Projects/keys/id'].map(
      at,
    ),
    ...[at('Projects/none'), '/etc/passwd', `/${at('Projects')}`, `\\\\${at('Projects')}`, 'site/index.md', ''],
    ...[`file://${at('Projects')}`, `${at('Projects')}\0`, `${at('Projects')}${'/.'.repeat(3_000)}`, undefined, 7, {}],
  ]
  for (const path of not) {
    assert.equal(await ask('has', path), false, String(path))
    assert.deepEqual([await ask('reveal', path), await ask('open-folder', path)], ['invalid', 'invalid'])
  }
  assert.deepEqual(done, [])
  assert.equal(await ask('reveal', at('Projects/site/index.md')), 'shown')
  assert.equal(await ask('open-folder', at('Projects/site/index.md')), 'not-folder')
  assert.equal(await ask('open-folder', at('Projects/alias')), 'opened')
  assert.deepEqual(done, ['reveal Projects/site/index.md', 'open Projects/site'])

  for (const lent of [undefined, { off: true }, { ...lend(projects), paused: true }, lend()] as const) {
    facts.lent = lent
    assert.equal(await ask('has', at('Projects')), false)
  }
  facts.isCloud = false
  for (const verb of ['has', 'reveal', 'open-folder', 'pick-folder'])
    await assert.rejects(ask(verb, at('Projects')), {
      message: `lent-path:${verb} is only available on your own Cloud's page`,
    })
})

test('a picked folder comes back by the names that the Cloud knows, and is lent if it wasn’t', async (t) => {
  const { home, facts, done, ask } = cloudPage(t)
  assert.equal(await ask('pick-folder'), null)
  facts.picked = join(home, 'Projects/site')
  const site = { computerId: 'lending 1', folderId: 'p', path: 'site', name: 'site', write: false }
  assert.deepEqual(await ask('pick-folder'), site)
  facts.picked = join(home, 'Projects/keys')
  await assert.rejects(ask('pick-folder'), /cannot be accessed/)
  assert.deepEqual(new Set(done), new Set(['choose']))

  facts.picked = join(home, 'Private')
  facts.lends = false
  await assert.rejects(ask('pick-folder'), /could not be lent/)
  facts.lends = true
  const both = await Promise.all([ask('pick-folder'), ask('pick-folder')])
  const added = { computerId: 'lending 2', folderId: 'new', path: '', name: 'Private', write: false }
  assert.deepEqual(both, [added, null])

  facts.lent = { off: true }
  done.length = 0
  await assert.rejects(ask('pick-folder'), /Computer sharing is off/)
  assert.deepEqual(done, [])
})

test('a disk that doesn’t answer keeps a page waiting for three seconds, and is looked at once', async (t) => {
  const { home, facts, clock, ask } = cloudPage(t)
  let looks = 0
  facts.look = () => {
    looks += 1
    return new Promise(() => {})
  }
  const asked = Promise.all([1, 2, 3].map(() => ask('has', join(home, 'Projects'))))
  await clock.pass(3_000)
  assert.deepEqual([await asked, looks], [[false, false, false], 1])
})
