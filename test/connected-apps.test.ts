import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('saved keys are listed until the person removes them; for connected apps, one counts before the sign-in', async (t) => {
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
  /** By a double click. The last field is for connected apps. */
  const save = (page: Page, key: string, field = -1) =>
    page.run(`{
      const { form } = [...document.querySelectorAll('[name=key]')].at(${field})
      form.key.value = '${key}'
      form.requestSubmit()
      setTimeout(() => form.requestSubmit(), 100)
    }`)
  /** Says yes to the question that the page's last "Remove…" brings up. */
  async function removeFrom({ page, pages }: Awaited<ReturnType<typeof start>>, whose: string) {
    const press = (button: string) =>
      `[...document.querySelectorAll('button')].findLast((one) => one.innerText === '${button}')?.click()`
    await page.run(press('Remove…'))
    const box = await pages.showing(`Remove your key for ${whose}?`)
    // It hears no click before it stands.
    await box.run(`setInterval(() => ${press('OK')}, 200)`)
  }
  const asked = () => hosted.asked().filter(({ url }) => url.includes('connected-apps'))
  const servers = () => home.record().filter(({ kind }) => kind === 'environment').length

  const first = await start()
  await openKeys(first.page)
  await shows(first.page, 'Nothing yet')
  await save(first.page, 'company-key', 0)
  await shows(first.page, 'Remove…')
  await first.signIn('ana@example.com')
  await shows(first.page, 'Your sign-in')
  await save(first.page, 'own-key')
  await shows(first.page, 'your own key')
  first.app.kill('SIGTERM')
  await first.app.ended

  const before = asked().length
  const second = await start()
  await second.becomes('connected')
  await openKeys(second.page)
  await shows(second.page, 'your own key')
  assert.equal(asked().length, before)
  await removeFrom(second, 'connected apps')
  await shows(second.page, 'Your sign-in')
  await removeFrom(second, 'OpenAI')
  await until('no key', async () => !String(await second.page.run('document.body.innerText')).includes('Remove…'))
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
