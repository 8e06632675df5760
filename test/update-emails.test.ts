import assert from 'node:assert/strict'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openStore } from '../server/workspace/store.ts'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

const QUESTION = 'Would you like an e-mail when the app has something new?'

test('the person is asked once about e-mails, and what they say arrives also when the service was down', async (t) => {
  const { hosted, file, start } = await startWorld(t)
  type Started = Awaited<ReturnType<typeof start>>
  const click = (page: Started['page'], label: string) =>
    until(label, () =>
      page.run(`(() => {
        const found = [...document.querySelectorAll('button, label')].find((one) => one.innerText.startsWith('${label}'))
        found?.click()
        return Boolean(found)
      })()`),
    )
  const end = ({ app }: Started) => {
    app.kill('SIGTERM')
    return app.ended
  }
  /** Who gets e-mails, by the service's own list. */
  function listed() {
    const store = openStore(join(hosted.dataDir, 'accounts.db'), { diskFull: () => false })
    const all = store.records<{ id: string; status: string; email?: string }>('consent').all()
    store.close()
    return all.filter(({ status }) => status === 'opted_in').map(({ email }) => email ?? 'an account')
  }

  const first = await start({ showing: QUESTION })
  await hosted.stop()
  await first.page.run(`document.querySelector('.told [name=email]').value = ' Me@Example.com '`)
  await click(first.page, 'Yes, please')
  await until(
    'the end of the question',
    async () => !(await first.page.run('document.body.innerText.includes("Would you")')),
  )
  await end(first)
  await hosted.start()

  const second = await start()
  await until('the answer', () => listed().length > 0)
  assert.deepEqual(listed(), ['me@example.com'])
  await second.page.run(`document.querySelector('[data-to="/settings"]').click()`)
  await click(second.page, 'Privacy')
  await click(second.page, 'E-mails about updates')
  await until('the end of the e-mails', () => listed().length === 0)
  await second.page.run(`fwb.updatesConsent.choose({ status: 'opted_in' })`)
  await second.signIn('ana@example.com')
  await until('the account’s answer', () => listed().includes('an account'))
  await until('the end of those by e-mail alone', () => listed().length === 1)
  await end(second)

  // As on another computer of theirs.
  rmSync(file('desktop-prefs.json'))
  const third = await start()
  await third.becomes('connected')
  const { due, status } = Object(await third.page.run('fwb.updatesConsent.state()'))
  assert.deepEqual([due, status], [false, 'opted_in'])
})
