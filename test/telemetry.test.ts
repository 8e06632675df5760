import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { globSync, mkdtempSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

/** The person's own word: nobody else is to hear it. */
const WORD = 'Quetzal'

test('the makers hear of launches, crashes and days in use, nothing of the person, and nothing at all off the grid', async (t) => {
  process.env.TMPDIR = mkdtempSync(join(tmpdir(), `${WORD}-`))
  t.after(() => rmSync(process.env.TMPDIR ?? '', { recursive: true, force: true, maxRetries: 9 }))
  const { home, told, start } = await startWorld(t, { isHeard: true })
  const stages = () => told.map(({ body: { event, properties } }) => String(properties.stage ?? event)).sort()
  const records = () => globSync(join(home.folder, '**/last-launch.json')).map((file) => readFileSync(file, 'utf8'))
  const hears = (...expected: string[]) =>
    until(`the makers to hear ${expected}`, () => told.length === expected.length).then(() =>
      assert.deepEqual(stages(), expected),
    )

  const first = await start()
  await hears('app_active')
  await first.page.run('fwb.desktopAnalytics.set(true)')
  const launched = ['server_ready', 'server_spawned', 'started', 'window_shown']
  await hears('app_active', ...launched)
  for (const { headers } of told) assert.deepEqual([headers.cookie, headers['user-agent']], [undefined, 'Marlzelk'])

  await first.post('/api/bots', { name: WORD })
  await first.page.run(`fwb.workspaces.local.create('${WORD}')`)
  const there = await first.pages.showing('Your team is at home')
  await there.run(`{
    document.title = '${WORD}'
    history.pushState({}, '', '/${WORD}?${WORD}')
    setTimeout(() => { throw new Error('${WORD}') })
  }`)
  await assert.rejects(there.run(`fwb.setCredential('${WORD}', '${WORD}')`))
  for (const pid of pages(first.app.pid)) process.kill(pid, 'SIGKILL')
  await hears('app_active', 'page_crashed', ...launched)
  assert.equal(told.at(-1)?.body.properties.reason, 'killed')
  const log = join(home.folder, 'Marlzelk/logs/desktop-crashes.log')
  const crashes = readFileSync(log, 'utf8')
  assert.equal(statSync(log).mode & 0o777, 0o600)
  assert.equal(crashes.match(/surface=main-window reason=killed/g)?.length, 1, crashes)

  const again = await first.pages.showing('Your team is at home')
  await again.run(`fetch('/api/config', {
    method: 'PATCH', headers: { 'content-type': 'application/json' }, body: '{"privacy":{"offTheGrid":true}}',
  })`)
  await until('the record of this launch', () => records().length)
  first.app.kill('SIGTERM')
  await first.app.ended
  const before = records()
  const { length } = told
  // It opens the workspace that is off the grid, while the usual one allows everything. Then it is the other way round.
  const next = await start()
  await until('the record of the next launch', () => records().some((one) => !before.includes(one)))
  assert.equal(told.length, length)
  const here = globSync(join(home.folder, '**/config.json')).find((file) => readFileSync(file, 'utf8').includes('Grid'))
  assert.ok(here)
  next.app.kill('SIGTERM')
  await next.app.ended
  renameSync(here, join(home.folder, 'data/config.json'))
  const both = records()
  await start()
  await until('the record of the last launch', () => records().some((one) => !both.includes(one)))
  assert.equal(told.length, length)

  const sent = [JSON.stringify(told), ...before, ...records(), crashes]
  for (const text of sent) assert.doesNotMatch(text, new RegExp(WORD, 'i'))
})

/** The processes of all pages that an app shows. */
function pages(app: number): number[] {
  const all = execFileSync('ps', ['-eo', 'pid,ppid,args'], { encoding: 'utf8', maxBuffer: 1e8 })
    .split('\n')
    .map((line) => ({ pid: Number.parseInt(line, 10), parent: Number(line.trim().split(/\s+/)[1]), line }))
  const below = (pid: number): typeof all =>
    all.filter(({ parent }) => parent === pid).flatMap((one) => [one, ...below(one.pid)])
  return below(app).flatMap(({ pid, line }) => (line.includes('--type=renderer') ? pid : []))
}
