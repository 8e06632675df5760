import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('one click brings all that is here to the organization’s storage, also after a crash; a typed word brings it back', async (t) => {
  const { home, organization: acme, start, approve, opened } = await startWorld(t, { keepsBackups: true })
  assert.ok(acme)
  let { app, pages, page, post } = await start()
  const ask = (route: string) => page.run(`fetch('${route}').then((answer) => answer.json())`) as Promise<unknown>
  const { bots } = (await ask('/api/bots')) as { bots: { id: string }[] }
  const bot = bots[0]?.id ?? ''
  async function says(text: string) {
    await post(`/api/bots/${bot}/messages`, { text })
    await until('the end of its answer', async () => !Object(await ask('/api/workspace-backup/status')).busy)
  }
  const openSettings = () =>
    page.run(`history.pushState(null, '', '/settings/organization'); dispatchEvent(new PopStateEvent('popstate'))`)
  const click = (words: string) =>
    until(`the button "${words}"`, () =>
      page.run(`[...document.querySelectorAll('.settings button')]
        .filter(({ textContent }) => textContent === '${words}')
        .map((button) => button.click()).length > 0`),
    )
  const confirm = (word: string) =>
    page.run(`(() => {
      const field = [...document.querySelectorAll('[name=word]')].at(-1)
      field.value = '${word}'
      field.form.requestSubmit()
    })()`)

  await says('Before')
  // Longer than one part, and nothing that packing could make smaller.
  const film = join(home.folder, 'data/workspaces', bot, 'film')
  mkdirSync(join(film, '..'), { recursive: true })
  const bytes = randomBytes(70 * 2 ** 20)
  writeFileSync(film, bytes)
  await page.run(`fwb.organization.begin({ portalOrigin: '${acme.origin}' })`)
  await until('the browser', () => opened().length)
  await approve('ana@example.com')
  await openSettings()
  await pages.showing('There is no backup yet')
  acme.wish({ wishes: [{ at: 'PUT /backups', nth: 2, kill: app.pid }] })
  await click('Back up now')
  await app.ended
  acme.wish({})

  ;({ app, pages, page, post } = await start())
  await openSettings()
  await pages.showing('There is no backup yet')
  await page.run(`localStorage.setItem('kiv-skin', 'dark')`)
  await click('Back up now')
  await pages.showing('70 MB')
  const [stored, ...more] = acme.backups().all()
  assert.deepEqual([stored?.status, more], ['ready', []])
  assert.deepEqual(readdirSync(join(acme.dataDir, 'storage')), [stored?.id])
  const found = spawnSync('grep', ['-rl', '--exclude-dir=world', stored?.unlockKey ?? '', home.folder])
  assert.equal(String(found.stdout), '', 'its key stands here')

  await says('After')
  writeFileSync(film, '')
  await page.run(`localStorage.removeItem('kiv-skin')`)
  await click('Open')
  await click('Delete…')
  assert.equal(await page.run('document.activeElement.textContent'), 'Not now', 'one Return too many deletes it')
  await click('Not now')
  await click('Open')
  await click('Look inside')
  await pages.showing('Put it in place of everything here')
  await confirm('replace')
  await pages.showing('Type REPLACE in capital letters')
  await confirm('REPLACE')
  page = await pages.showing('Your team is at home')
  const said = JSON.stringify(await ask('/api/bots?messages=9'))
  assert.deepEqual([said.includes('Before'), said.includes('After')], [true, false])
  assert.ok(readFileSync(film).equals(bytes))
  assert.equal(await page.run(`localStorage.getItem('kiv-skin')`), 'dark')
})
