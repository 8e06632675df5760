import assert from 'node:assert/strict'
import { chmodSync, readFileSync, rmSync, statSync } from 'node:fs'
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
  const pass = async () => (await files.relocate(files.state().shared[0]?.id, folder.path)).shared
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
  assert.ok(readFileSync)
})
