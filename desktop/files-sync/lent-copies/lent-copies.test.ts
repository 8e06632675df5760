import assert from 'node:assert/strict'
import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { until } from '../../../test/support/app.ts'
import { computerWithFolders } from '../../../test/support/computer-with-folders.ts'
import { ownerAt } from '../../../test/support/pass-between.ts'

async function lentPlans(t: TestContext) {
  const computer = await computerWithFolders(t)
  const { world, cloud, home, put, open, lending, filesIn, copyOf } = computer
  const owner = await ownerAt(world, cloud)
  const { bots } = Object((await owner.call('GET', '/api/bots?messages=0')).body)
  for (const name of ['plan.md', 'todo.md', 'run.sh']) put(`Plans/${name}`)
  const folder = { id: 'plans', path: join(home, 'Plans'), name: 'Plans', write: true }
  lending.lend(folder)
  const files = open()
  t.after(files.close)
  async function pass() {
    const [first] = files.state().shared
    return (await files.relocate(first?.id, first?.pcPath ?? '')).shared
  }
  return {
    ...computer,
    files,
    folder,
    pass,
    here: () => filesIn(folder.path),
    there: () => filesIn(copyOf(files.state().shared[0]?.id ?? '')),
    /** Bots change the copy while this computer is away. */
    async bots(...told: string[]) {
      for (const text of told) {
        const { threadId } = Object((await owner.call('POST', `/api/bots/${bots[0].id}/messages`, { text })).body)
        await until(text, async () => {
          const { messages } = Object((await owner.call('GET', `/api/threads/${threadId}/messages`)).body)
          return messages.at(-1).role === 'bot' && messages.at(-1).text
        })
      }
    },
    staged: async () => Object((await owner.call('GET', '/api/sync')).body).folders[0].staged,
  }
}

test('what bots did in the copy comes home, and never over a change of the person’s', async (t) => {
  const { files, folder, pass, put, here, there, bots, staged, trashed, lending } = await lentPlans(t)
  chmodSync(join(folder.path, 'run.sh'), 0o755)
  await files.adopt(folder)
  assert.deepEqual(
    files.state().shared.map(({ name, status, lent }) => [name, status, lent]),
    [['Plans', 'synced', true]],
  )
  await bots(
    'write Plans/plan.md New plan',
    'write Plans/todo.md Bot’s',
    'write Plans/run.sh ls',
    'write Plans/a/new.md Bot’s',
  )
  put('Plans/todo.md', 'Ana’s')
  put('Plans/a/new.md', 'Ana’s')
  rmSync(join(folder.path, 'run.sh'))
  put('Plans/run.sh')
  chmodSync(join(folder.path, 'run.sh'), 0o755)

  const day = new Date().toLocaleDateString('en-GB', { day: 'numeric', month: 'short', year: 'numeric' })
  lending.lent = { ...Object(lending.lent), paused: true }
  await pass()
  assert.deepEqual([here()['plan.md'], await staged()], ['Plans/plan.md', 4])
  lending.lend(folder)
  const [plans] = await pass()
  assert.deepEqual(here(), {
    'a/new.md': 'Ana’s',
    [`a/new (new from My Cloud, ${day}).md`]: 'Bot’s',
    'plan.md': 'New plan',
    'run.sh': 'ls',
    'todo.md': 'Ana’s',
    [`todo (new from My Cloud, ${day}).md`]: 'Bot’s',
  })
  assert.equal(statSync(join(folder.path, 'run.sh')).mode & 0o777, 0o755)
  assert.deepEqual([plans?.kept.length, await staged(), trashed.length], [2, 0, 2])
  assert.deepEqual(there(), here())
})

test('a copy goes when the person lends its folder no more, and never because they signed out', async (t) => {
  const { files, folder, pass, put, home, lending, copies, here, bots, staged } = await lentPlans(t)
  put('Other/a.txt')
  await files.adopt(folder)
  await bots('write Plans/plan.md New plan')

  // As after a sign-out, and after the next sign-in while lending is paused.
  lending.lent = undefined
  assert.deepEqual(
    (await pass()).map(({ lent }) => lent),
    [true],
  )
  lending.place = 'another'
  lending.lent = { off: true, never: true }
  assert.deepEqual(
    (await pass()).map(({ lent, status }) => [lent, status]),
    [[false, 'synced']],
  )
  assert.deepEqual([copies(), await staged()], [[3], 1])
  lending.lend()
  lending.takesMore = false
  await pass()
  assert.deepEqual(lending.asked, [])
  lending.takesMore = true
  const [again] = await pass()
  assert.deepEqual([lending.asked, again?.lent], [[{ pcPath: folder.path, write: true }], true])
  assert.deepEqual([copies(), await staged(), here()['plan.md']], [[3], 0, 'New plan'])

  // What the person shares by itself is lent as well, for reading.
  const { shared } = await files.share(join(home, 'Other'))
  assert.deepEqual(
    shared.map(({ lent }) => lent),
    [true, true],
  )
  assert.deepEqual(lending.asked.at(-1), { pcPath: join(home, 'Other'), write: false })
  lending.lend()
  await pass()
  assert.deepEqual([files.state().shared, copies(), Object.keys(here()).length], [[], [], 3])
})

test('My Cloud hears which copies it may rely on, and clones a repository by itself', async (t) => {
  const { files, folder, cloud, pass, put, home, lending, there } = await lentPlans(t)
  cloud.wish({ record: true })
  const told = () => {
    const lines = readFileSync(join(cloud.dataDir, 'development-server.log'), 'utf8').trim().split('\n')
    const urls = lines.map((line) => JSON.parse(line)).flatMap(({ method, url }) => (method === 'POST' ? url : []))
    return urls.map((url: string) => /\w+$/.exec(url)?.[0]).filter((what) => what === 'synced' || what === 'lent')
  }
  await files.adopt(folder)
  assert.deepEqual(told(), ['synced', 'lent'])
  // It may still be written to.
  writeFileSync(join(folder.path, 'todo.md'), 'more')
  await pass()
  assert.deepEqual(told(), ['synced', 'lent', 'lent'])

  put('Site/index.html', 'mine')
  put('Site/.git/HEAD', 'ref: refs/heads/main')
  put('Site/.git/config', '[remote "origin"]\nurl = https://github.com/ana/site')
  mkdirSync(join(cloud.dataDir, 'repositories/ana/site'), { recursive: true })
  writeFileSync(join(cloud.dataDir, 'repositories/ana/site/index.html'), 'theirs')
  lending.lend({ id: 'site', path: join(home, 'Site'), name: 'Site', write: true })
  const [site] = await pass()
  assert.deepEqual([site?.name, site?.status, there()], ['Site', 'copying', {}])
  await until('the clone', () => there()['index.html'] === 'theirs')
  await pass()
  assert.deepEqual([files.state().shared[0]?.status, there()], ['synced', { 'index.html': 'mine' }])
})

test('a lent folder that was moved gets what bots did in its copy, and is lent where it lies now', async (t) => {
  const { files, folder, home, filesIn, lending, bots, staged } = await lentPlans(t)
  await files.adopt(folder)
  await bots('write Plans/plan.md New plan')
  const moved = join(home, 'Documents/Plans')
  mkdirSync(join(home, 'Documents'))
  renameSync(folder.path, moved)
  // Another one lies there by now.
  mkdirSync(folder.path)
  writeFileSync(join(folder.path, 'plan.md'), 'Plans/plan.md')

  const { shared } = await files.relocate(files.state().shared[0]?.id, moved)
  assert.deepEqual(
    shared.map(({ status, lent, pcPath }) => [status, lent, pcPath]),
    [['synced', true, moved]],
  )
  assert.deepEqual([filesIn(moved)['plan.md'], await staged()], ['New plan', 0])
  assert.deepEqual(filesIn(folder.path), { 'plan.md': 'Plans/plan.md' })
  const lent = Object(lending.lent).folders.map(({ path, write }: typeof folder) => [path, write])
  assert.deepEqual(lent, [[moved, true]])
})

test('while the drive of a lent folder is out, what bots did waits for it', async (t) => {
  const { files, folder, home, here, there, pass, bots, staged } = await lentPlans(t)
  await files.adopt(folder)
  await bots('write Plans/new.md New')
  const before = there()
  renameSync(folder.path, join(home, 'drive'))
  mkdirSync(folder.path)
  const [out] = await pass()
  assert.deepEqual([out?.status, here(), there(), await staged()], ['confirm-deletes', {}, before, 1])

  rmSync(folder.path, { recursive: true })
  renameSync(join(home, 'drive'), folder.path)
  const [back] = await pass()
  assert.deepEqual([back?.status, here(), await staged()], ['synced', { ...before, 'new.md': 'New' }, 0])
  assert.deepEqual(there(), here())
})
