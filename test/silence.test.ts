import { hearNetwork } from './support/whole-network.ts'
import './support/app-turn.ts'
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { startScreen } from '../platform/linux/display/test-screen.ts'
import { freePort, freshHome, startApp, until } from './support/app.ts'
import { pagesAt } from './support/devtools.ts'
import { startSession } from './support/session.ts'

/** Nothing shows that somebody will say nothing, but the longer they don't. */
const SILENCE_MS = Number(process.env.SILENCE_MS) || 20_000

const hasNetwork = process.env.KIV_TEST_IN_OWN_NETWORK !== undefined

test('off the grid, the app asks for no name and says nothing to anybody', {
  skip: !hasNetwork,
  timeout: SILENCE_MS + 200_000,
}, async (t) => {
  const heard = await hearNetwork(t)
  await fetch('http://somebody.example/', { signal: AbortSignal.timeout(2_000) }).catch(() => {})
  assert.deepEqual([...new Set(heard.splice(0))], ['name somebody.example', 'connection to 203.0.113.7:80'])

  const screen = await startScreen({ manager: true })
  t.after(screen.stop)
  const home = freshHome()
  t.after(home.remove)
  const session = await startSession(t, home.folder)
  writeFileSync(join(home.folder, 'data/config.json'), '{"privacy":{"offTheGrid":true}}')
  const port = await freePort()
  const collector = { KIV_COLLECTOR_URL: 'https://collector.example', KIV_COLLECTOR_KEY: 'k', CI: '' }
  const app = startApp(home, [], {
    ...session.env,
    ...collector,
    HOME: home.folder,
    KIV_TEST_DEVTOOLS_PORT: String(port),
  })
  t.after(() => app.kill('SIGKILL'))
  const page = await pagesAt(port).showing('Your team is at home')
  await page.run(`{
    const field = document.querySelector('.composer textarea')
    field.value = 'Hello'
    field.form.requestSubmit()
  }`)
  await until('the launch record', () => home.record().some(({ url }) => url === '/api/diagnostics/launch'))
  await sleep(SILENCE_MS)
  assert.deepEqual(heard, [])
})
