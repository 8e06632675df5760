import assert from 'node:assert/strict'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { test } from 'node:test'
import { newerRelease } from '../scripts/newer-release.ts'
import { shortWaitingRuntime, until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('a new version comes by itself, one click installs it, and nothing that its makers didn’t release', async (t) => {
  const { world, start } = await startWorld(t)
  const { app, releases, newer } = await newerRelease(world, shortWaitingRuntime)
  releases.wish({ brokenRelease: 'signature' })
  const { pages, page } = await start({ installed: app })
  const about = async (from = page) => {
    await from.run(`history.pushState({}, '', '/settings/about'); dispatchEvent(new PopStateEvent('popstate'))`)
  }
  const says = (words: string, from = page) =>
    until(words, () => from.run(`document.querySelector('main').innerText.includes('${words}')`))
  const click = (button: string) =>
    until(button, () =>
      page.run(`{
        const found = [...document.querySelectorAll('main button')].find(({ innerText }) => innerText === '${button}')
        found?.click()
        Boolean(found)
      }`),
    )
  await about()
  await says('isn’t what the makers released')
  for (const brokenRelease of ['size', 'byte'] as const) {
    releases.wish({ brokenRelease, releaseMs: 10 })
    await click('Check now')
    await says('Downloads')
    await says('isn’t what the makers released')
  }
  const before = readFileSync(app)
  await releases.stop()
  await click('Check now')
  await says('nobody answers')
  await releases.start()
  releases.wish({})
  await click('Check now')
  await says(`Version ${newer} is ready`)
  assert.ok(readFileSync(app).equals(before))

  await click('Restart to update')
  await until('the end of the old version', async () => (await pages.targets()).length === 0)
  const updated = await pages.showing('Your team is at home')
  await about(updated)
  await says(newer, updated)
  assert.deepEqual(readdirSync(dirname(app)), ['Marlzelk.AppImage'])
  assert.equal(statSync(app).mode & 0o777, 0o755)
})
