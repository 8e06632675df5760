import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { newerRelease } from '../scripts/newer-release.ts'
import { shortWaitingRuntime as runtime, until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

/** An installed app, whose person looks at "About". */
async function begin(t: TestContext, packageType?: string) {
  const world = await startWorld(t)
  const installed = await newerRelease(world.world, { packageType, runtime })

  async function start() {
    const { app, page, pages } = await world.start({ installed })
    const onPage = (what: string, script: string, shown = page) => until(what, () => shown.run(script))
    const says = (words: string, shown = page) =>
      onPage(words, `document.querySelector('main').innerText.includes('${words}')`, shown)
    const click = (button: string) =>
      onPage(
        button,
        `{
          const found = [...document.querySelectorAll('main button')].find(({ innerText }) => innerText === '${button}')
          found?.click()
          Boolean(found)
        }`,
      )
    const about = (shown = page) =>
      shown.run(`history.pushState({}, '', '/settings/about'); dispatchEvent(new PopStateEvent('popstate'))`)
    /** Settles once the next version shows that it is there. */
    async function updated() {
      await until('the end of the old version', async () => (await pages.targets()).length === 0)
      const next = await pages.showing('Your team is at home')
      await about(next)
      await says(installed.newer, next)
    }
    await about()
    return { app, onPage, says, click, updated }
  }
  return { ...installed, start }
}

test('a new version comes by itself, one click installs it, and nothing that its makers didn’t release', async (t) => {
  const { releases, newer, folder, start } = await begin(t)
  const file = join(folder, 'Marlzelk.AppImage')
  releases.wish({ brokenRelease: 'signature' })
  const { onPage, says, click, updated } = await start()
  await says('isn’t what the makers released')
  for (const brokenRelease of ['size', 'byte'] as const) {
    releases.wish({ brokenRelease, releaseMs: 10 })
    await click('Check now')
    await says('Downloads')
    await says('isn’t what the makers released')
  }
  const before = readFileSync(file)
  await releases.stop()
  await click('Check now')
  await says('nobody answers')
  await releases.start()
  releases.wish({})
  await click('Check now')
  await says(`Version ${newer} is ready`)
  assert.ok(readFileSync(file).equals(before))
  await onPage('its card below the bots', `document.querySelector('.told').innerText.includes('${newer} is ready')`)

  await click('Restart to update')
  await updated()
  assert.deepEqual(readdirSync(folder), ['Marlzelk.AppImage'])
  assert.equal(statSync(file).mode & 0o777, 0o755)
})

test('a Debian package is installed once the person gave their password, or they get a command for that', async (t) => {
  const { newer, folder, start } = await begin(t, 'deb')
  const { says, click, updated } = await start()
  const answer = (code: string) => writeFileSync(join(folder, 'answer'), code)
  answer('126')
  await says(`Version ${newer} is ready`)
  await click('Restart to update')
  await until('the question', () => existsSync(join(folder, 'asked')))
  answer('127')
  await click('Restart to update')
  await says('aste this command')
  answer('')
  await click('Copy again')
  await updated()
  assert.match(readFileSync(join(folder, 'apt-get.log'), 'utf8'), /^install -y .*\n644 .*\/update.deb\n755 /)
})
