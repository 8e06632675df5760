import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { RunningPlace } from '../server/machine.ts'
import { until } from './support/app.ts'
import { ownerAt } from './support/pass-between.ts'
import { startWorld } from './support/world-app.ts'

test('the person sees which bots use this computer, and one tap stops them for as long as they like', async (t) => {
  const { world, home, file, start, showTray } = await startWorld(t, { isLent: true })
  const tray = await showTray()
  const [cloud, , team] = [
    await world.cloud({ name: 'My Cloud' }),
    await world.cloud({ name: 'Studio' }),
    await world.cloud({ name: 'Acme', kind: 'team' }),
  ]
  const wish = ({ dataDir }: RunningPlace, wishes: object = {}) =>
    writeFileSync(join(dataDir, 'development-server.json'), JSON.stringify({ record: true, ...wishes }))
  const record = ({ dataDir }: RunningPlace) => join(dataDir, 'development-server.log')
  for (const place of [cloud, team]) wish(place)
  mkdirSync(join(home.folder, 'notes'))
  writeFileSync(join(home.folder, 'notes/plan.md'), 'Water the plants')
  const reads = (...rows: string[]) =>
    until(rows.join(), async () => {
      const menu = await tray.menu()
      return rows.every((row) => menu.includes(row))
    })

  const first = await start()
  await first.signIn('ana@example.com')
  await reads('My Cloud and Studio can use this computer, but not its apps and screen', 'Pause', 'Open Marlzelk')

  const owner = await ownerAt(world, cloud)
  const { bots } = Object((await owner.call('GET', '/api/bots?messages=0')).body)
  /** Tells a bot on My Cloud something. Answers with what it says. */
  async function tell(text: string) {
    const { threadId } = Object((await owner.call('POST', `/api/bots/${bots[0].id}/messages`, { text })).body)
    return until('an answer', async () => {
      const { messages } = Object((await owner.call('GET', `/api/threads/${threadId}/messages`)).body)
      return messages.at(-1).role === 'bot' && messages.at(-1).text
    })
  }
  assert.equal(await tell('read notes/plan.md'), 'Water the plants')
  // There lies what pages of other places have shown.
  assert.match(await tell('read .cache/Marlzelk/engine/Default/Cache/Cache_Data/index'), /cannot be accessed/)
  await reads(`${bots[0].name} on My Cloud is using this computer`)

  const notes = { command: process.execPath, args: [join(import.meta.dirname, '../server/notes-server.ts')] }
  const keep = (env: object) => owner.call('PUT', '/api/mcp/servers/notes', { ...notes, env })
  await owner.call('POST', '/api/mcp/servers', { name: 'notes', ...notes, env: { TOKEN: 'TOKEN-1' } })
  assert.equal(await tell('tools of notes'), 'search\npage-2')
  const seen = async () => JSON.parse(String(await tell('notes: search plan')))
  const [{ pid, token, asked }, next] = [await seen(), await seen()]
  assert.deepEqual([token, asked, next.pid, next.calls], ['TOKEN-1', { query: 'plan' }, pid, 2])
  await keep({ TOKEN: 'TOKEN-2' })
  const renewed = await seen()
  assert.deepEqual([renewed.token, existsSync(`/proc/${pid}/cwd`)], ['TOKEN-2', false])
  await keep({ TOKEN: 'TOKEN-3\0' })
  assert.equal(await tell('notes: search plan'), 'Invalid computer request')
  assert.doesNotMatch(first.app.said.join(), /TOKEN-/)

  const stays = Number(await tell('run sleep 60 >/dev/null 2>&1 & echo $!'))
  const asleep = tell('run sleep 60')
  await until('the command', () => readFileSync(record(cloud), 'utf8').split('/lease"').length > 2)
  await tray.choose('Pause')
  const paused = "Paused: My Cloud and Studio can't use this computer"
  await reads(paused)
  for (const pid of [renewed.pid, stays]) await until('the end of it', () => !existsSync(`/proc/${pid}/cwd`), 5_000)
  assert.match(await asleep, /no longer lent to this place/)
  first.app.kill('SIGTERM')
  await first.app.ended

  const second = await start()
  await second.becomes('connected')
  await reads(paused)
  await tray.choose('Resume')
  await reads('My Cloud and Studio can use this computer, but not its apps and screen')

  const { records } = JSON.parse(readFileSync(file('computer-sharing.json'), 'utf8'))
  const grants = Object.values(records) as { id: string; cloud: { origin: string } }[]
  const { id } = grants.find((grant) => grant.cloud.origin === cloud.origin) ?? {}
  assert.notDeepEqual(await second.pages.cookies(cloud.origin), [])
  // Its sign-in there ends only once it has heard that this computer is gone.
  wish(cloud, { wishes: [{ at: `POST /api/shared-computers/${id}/disconnect`, after: 3_000 }] })
  await second.account('signOut')
  assert.match(await tell('run ls'), /No computer is lent/)
  assert.deepEqual(await second.pages.cookies(cloud.origin), [])
  await until('the tray without it', async () => (await tray.menu())[0] === 'Open Marlzelk')
  // How it is may be asked meanwhile, but nobody signs in there or lends it anything.
  const askedThere = existsSync(record(team)) ? readFileSync(record(team), 'utf8') : ''
  assert.doesNotMatch(askedThere, /pair|shared-computers/)
  const { records: left } = JSON.parse(readFileSync(file('computer-sharing.json'), 'utf8'))
  assert.deepEqual(left, {})
})
