import assert from 'node:assert/strict'
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { CloudFilesState } from '../desktop/files-sync/files-state.ts'
import { until } from './support/app.ts'
import { ownerAt } from './support/pass-between.ts'
import { startWorld } from './support/world-app.ts'

test('bots work on in a lent folder’s copy while the app is closed, and their work comes home beside the person’s', async (t) => {
  const { world, home, file, start } = await startWorld(t, { isLent: true })
  const cloud = await world.cloud({ name: 'My Cloud', of: ['ana@example.com'] })
  const plans = join(home.folder, 'Plans')
  mkdirSync(plans)
  const put = (name: string, text: string) => writeFileSync(join(plans, name), text)
  const read = (name: string) => readFileSync(join(plans, name), 'utf8')
  for (const name of ['plan.md', 'todo.md', 'run.sh']) put(name, 'old')
  chmodSync(join(plans, 'run.sh'), 0o755)

  let app = await start()
  const folder = async () => ((await app.page.run('fwb.cloudAccount.files.state()')) as CloudFilesState).shared[0]
  async function quit() {
    app.app.kill('SIGTERM')
    await app.app.ended
  }
  await app.signIn('ana@example.com')
  await app.becomes('connected')
  await until('the home folder', () => existsSync(file('computer-sharing.json')))
  await app.page.run(`location.href = '/settings/lending'`).catch(() => {})
  app.page = await app.pages.showing('Share…')
  await app.page.run(`[...document.querySelectorAll('button')].find((one) => one.innerText === 'Share…').click()`)
  const picker = await app.pages.showing('Show hidden files')
  void picker
    .run(`document.querySelector('#path').value = '${plans}'; document.querySelector('#finish').click()`)
    .catch(() => {})
  await until('the copy', async () => {
    const { lent, status } = (await folder()) ?? {}
    return lent && status === 'synced'
  })
  await quit()

  // As a move lends the folders of its bots.
  const grants = readFileSync(file('computer-sharing.json'), 'utf8')
  writeFileSync(file('computer-sharing.json'), grants.replaceAll('"write":false', '"write":true'))
  app = await start()
  const said = join(cloud.dataDir, 'shared-folders/lent.json')
  await until('its word', () => readFileSync(said, 'utf8').includes('"name":"Plans","write":true'))
  await quit()

  const owner = await ownerAt(world, cloud)
  const { bots } = Object((await owner.call('GET', '/api/bots?messages=0')).body)
  async function tell(text: string) {
    const { threadId } = Object((await owner.call('POST', `/api/bots/${bots[0].id}/messages`, { text })).body)
    return until(text, async () => {
      const { messages } = Object((await owner.call('GET', `/api/threads/${threadId}/messages`)).body)
      return messages.at(-1).role === 'bot' && messages.at(-1).text
    })
  }
  assert.equal(await tell('read Plans/plan.md'), 'old')
  for (const name of ['plan.md', 'todo.md', 'run.sh', 'new.md']) await tell(`write Plans/${name} bot’s`)
  assert.equal(await tell('read Plans/plan.md'), 'bot’s')
  put('todo.md', 'mine')

  app = await start()
  await until('the bot’s files', () => readdirSync(plans).length === 5)
  await until('both sides alike', async () => (await folder())?.status === 'synced')
  const beside = readdirSync(plans).find((name) => name.startsWith('todo (new from My Cloud, ')) ?? ''
  assert.deepEqual(['plan.md', 'run.sh', 'new.md', beside].map(read), ['bot’s', 'bot’s', 'bot’s', 'bot’s'])
  assert.deepEqual([read('todo.md'), statSync(join(plans, 'run.sh')).mode & 0o777], ['mine', 0o755])
  const copy = join(cloud.dataDir, 'shared-folders/copies', (await folder())?.id ?? '')
  assert.deepEqual(readdirSync(copy).sort(), readdirSync(plans).sort())

  // On its page, a file of this computer is one click away, if its bots may use it.
  const places = JSON.parse(readFileSync(file('environments-custom.json'), 'utf8')).environments
  const { id } = places.find(({ origin }: { origin: string }) => origin === cloud.origin)
  void app.page.run(`fwb.environments.switch('${id}')`).catch(() => {})
  const page = await app.pages.at(cloud.origin)
  await until('its bridge', () => page.run('globalThis.fwb?.lentFiles !== undefined').catch(() => false))
  const has = (path: string) => page.run(`fwb.lentFiles.has('${path}')`)
  const asked = [join(plans, 'plan.md'), '/etc/passwd', join(home.folder, '.ssh')]
  assert.deepEqual(await Promise.all(asked.map(has)), [true, false, false])
})
