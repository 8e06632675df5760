import assert from 'node:assert/strict'
import { execFile, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { globSync, readFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { ownerAt } from './support/pass-between.ts'
import { startWorld } from './support/world-app.ts'

/** Some systems let no program be shut off from files: there are no browsers for bots there. */
const hasBrowsers = spawnSync(join(import.meta.dirname, '../browser-engine/start'), ['--can-start']).status === 0

test('My Cloud goes online through this computer, as far as it is lent and until the person says stop', async (t) => {
  async function serve(answer: RequestListener) {
    const site = createServer(answer).listen(0, '127.0.0.1')
    await once(site, 'listening')
    t.after(() => site.close())
    return (site.address() as AddressInfo).port
  }
  const phones = await serve((_, response) => response.end('Ana’s phone'))
  const env = { ANDROID_ADB_SERVER_PORT: String(phones) }
  const { world, hosted, file, start, showTray } = await startWorld(t, { isLent: true, env })
  const tray = await showTray()
  const cloud = await world.cloud({ name: 'My Cloud' })
  const site = await serve(({ headers }, response) => {
    response.setHeader('set-cookie', 'signed-in=yes; Max-Age=86400')
    response.end(`<title>${headers.cookie ? 'Welcome back' : 'Hello'}</title>`)
  })
  const here = `localhost:${site}`

  const first = await start()
  await first.signIn('ana@example.com')
  const proxy = `socks5h://127.0.0.1:${await cloud.openSocks()}`
  const browse = (address: string) =>
    new Promise<string>((settle) => {
      execFile('curl', ['-s', '--proxy', proxy, address], (_, page) => settle(page))
    })
  await until('a page through this computer', () => browse(here))
  const ownPort = await first.page.run('location.port')
  for (const refused of [`localhost:${ownPort}/api/health`, `localhost:${phones}`, '169.254.169.254', '192.0.2.1:22'])
    assert.equal(await browse(refused), '', refused)

  const owner = await ownerAt(world, cloud)
  const { bots } = Object((await owner.call('GET', '/api/bots?messages=0')).body)
  async function tell(text: string) {
    const { threadId } = Object((await owner.call('POST', `/api/bots/${bots[0].id}/messages`, { text })).body)
    return until('an answer', async () => {
      const { messages } = Object((await owner.call('GET', `/api/threads/${threadId}/messages`)).body)
      return messages.at(-1).role === 'bot' && messages.at(-1).text
    })
  }
  const visit = () => tell(`visit ${here}`)
  const browsersNow = () =>
    globSync('/proc/[0-9]*/cmdline').filter((path) => {
      try {
        return readFileSync(path, 'utf8').includes(`--user-data-dir=${file('bot-browsers')}`)
      } catch {
        return false
      }
    }).length
  assert.match(await tell(`visit ${here} in my browser`), /doesn’t lend me that/)
  if (!hasBrowsers) return assert.match(await visit(), /doesn’t lend me that/)

  assert.equal(await visit(), 'Hello')
  first.app.kill('SIGTERM')
  await first.app.ended
  assert.equal(browsersNow(), 0)
  // What is lent goes on, though nobody says whose Cloud it is.
  hosted.wish({ wishes: [{ fate: 'never' }] })
  const second = await start()
  await until('the link', () => browse(here))
  assert.equal(await visit(), 'Welcome back', 'its last sign-in was lost')

  await second.page.run("location.href = '/settings/lending'").catch(() => {})
  const settings = await second.pages.showing('Browsers for their bots')
  const shown = String(await settings.run('document.body.innerText'))
  assert.match(shown, /Your home folder.*Read and change.*Run commands/s, 'all that is lent stands there')
  await tray.choose('Pause')
  await until('the end of the browser', () => browsersNow() === 0)
  assert.equal(await browse(here), '')
  assert.match(await visit(), /No computer is lent to this place/)
  await second.pages.showing('Paused')
  await tray.choose('Resume')
  await until('the link', () => browse(here))
  assert.equal(await visit(), 'Welcome back')
  second.app.kill('SIGKILL')
  await until('the end of the browser, too', () => browsersNow() === 0)
})
