import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('connected apps come with the sign-in, and a key of the person’s own counts before it', async (t) => {
  const { hosted, home, start } = await startWorld(t)
  type Page = Awaited<ReturnType<typeof start>>['page']
  const shows = (page: Page, text: string) =>
    until(`"${text}"`, async () => String(await page.run('document.querySelector("main").innerText')).includes(text))
  const open = (page: Page, to: string) =>
    until(to, () => page.run(`(document.querySelector('[data-to="${to}"]')?.click(), location.pathname === '${to}')`))
  async function openKeys(page: Page) {
    await open(page, '/settings')
    await open(page, '/settings/keys')
  }
  const save = (page: Page, key: string) =>
    page.run(`{
      const { form } = [...document.querySelectorAll('[name=key]')].at(-1)
      form.key.value = '${key}'
      form.requestSubmit()
    }`)
  const asked = () => hosted.asked().filter(({ url }) => url.includes('connected-apps'))
  const servers = () => home.record().filter(({ kind }) => kind === 'environment').length

  const first = await start()
  await openKeys(first.page)
  await shows(first.page, 'Nothing yet')
  await first.signIn('ana@example.com')
  await shows(first.page, 'Your sign-in')
  await save(first.page, 'own-key')
  await shows(first.page, 'Your own key')
  first.app.kill('SIGTERM')
  await first.app.ended

  const before = asked().length
  const second = await start()
  await second.becomes('connected')
  await openKeys(second.page)
  await shows(second.page, 'Your own key')
  assert.equal(asked().length, before)
  await save(second.page, '')
  await shows(second.page, 'Your sign-in')
  second.app.kill('SIGTERM')
  await second.app.ended

  hosted.wish({ wishes: [{ at: 'GET /api/cloud/connected-apps', times: 1, answer: { status: 401 } }] })
  const third = await start()
  const started = servers()
  const access = () =>
    home
      .record()
      .flatMap(({ message }) => (message?.access?.url?.endsWith('/connected-apps') ? [message.access.token] : []))
  await until('another token', () => new Set(access()).size === 2)
  await third.page.run(`{
    document.querySelector('.composer textarea').value = 'apps'
    document.querySelector('.composer form, form.composer').requestSubmit()
  }`)
  await shows(third.page, 'My connected apps come with your sign-in.')
  assert.equal(servers(), started)
  assert.equal(asked().filter(({ url }) => url.endsWith('services/connected-apps')).length, 2)
})
