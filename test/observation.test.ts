import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

const HELPER = join(import.meta.dirname, '../server/names-programs.js')
/** In each name that the helper says. */
const WORD = 'Quetzalcoatl'

test('the learning service hears nothing until the person lets it, then numbers alone, and no name is kept anywhere', async (t) => {
  const { home, start } = await startWorld(t, { env: { KIV_FOREGROUND_HELPER: HELPER } })
  const asked = () => home.record().filter(({ url }) => url?.startsWith('/api/ostrevin/'))
  const helper = (app: number) =>
    Number(spawnSync('pgrep', ['-P', String(app), '-f', HELPER], { encoding: 'utf8' }).stdout) || undefined
  const ends = (pid: number) => until('the end of the helper', () => !existsSync(`/proc/${pid}`))

  const { app, page } = await start()
  const turn = () =>
    page.run(
      `[...document.querySelectorAll('label')].find((row) => row.innerText.startsWith('Let your learning')).click()`,
    )
  const shown = () => page.run('document.body.innerText') as Promise<string>
  assert.equal(((await page.run('fwb.routineObservation.get()')) as { enabled: boolean }).enabled, false)
  assert.deepEqual([asked(), helper(app.pid)], [[], undefined])

  await page.run(`history.pushState(null, '', '/settings/privacy'); dispatchEvent(new PopStateEvent('popstate'))`)
  await until('the switch', async () => (await shown()).includes('Let your learning'))
  await turn()
  const first = await until('the helper', () => helper(app.pid))
  await until('a window with kinds of programs', async () =>
    /What it saw last.*\b(documents|code|chats) /s.test(await shown()),
  )
  await turn()
  await ends(first)

  await turn()
  const second = await until('the helper again', () => helper(app.pid))
  app.kill('SIGKILL')
  await ends(second)
  const again = await start()
  await until('the choice to last', () => helper(again.app.pid))

  // An engine at work removes files while others look at them.
  again.app.kill('SIGTERM')
  await again.app.ended
  assert.ok(asked().length)
  assert.doesNotMatch([...app.said, ...again.app.said].join(), new RegExp(WORD, 'i'))
  assert.throws(() => execFileSync('grep', ['-rlai', WORD, home.folder], { encoding: 'utf8' }), { status: 1 })
})
