import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('Settings say how a saved server is, and one button updates it once its bot has answered', async (t) => {
  const { world, home: own, start } = await startWorld(t)
  own.wish({ engines: [{ name: 'Coder', current: '1.0.0', latest: '1.1.0' }] })
  const office = await world.server({ name: 'Office', version: '0.0.8' })
  office.wish({ latest: '0.0.9' })
  const { page, pages } = await start()
  // Who looks at their servers before they sign in at one sees it signed out for a moment.
  await page.run('fwb.environments.status()')
  await page.run(`fwb.workspaces.add('link', '${office.origin}', '${office.admit()}')`).catch(() => {})
  const there = await pages.showing('Signed in as its owner')
  await there.run(`fetch('/api/bots').then((answer) => answer.json()).then(({ bots: [{ id }] }) =>
    fetch('/api/bots/' + id + '/messages', {
      method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify({ text: 'work 15' }),
    })).then(({ ok }) => ok)`)
  await there.run(`history.pushState({}, '', '/settings/plan'); dispatchEvent(new PopStateEvent('popstate'))`)
  await until('a way to this computer’s plan', () =>
    there.run(`Boolean(document.querySelector('[data-opens="plan"]'))`),
  )
  await there.run(`document.querySelector('[data-opens="updates"]').click()`).catch(() => {})
  const home = await pages.showing('Look for updates')
  const click = (button: string) =>
    until(button, () =>
      home.run(`{
        const found = [...document.querySelectorAll('button')].find(({ innerText }) => innerText === '${button}')
        found?.click()
        Boolean(found)
      }`),
    )
  const says = (words: string) => until(words, () => home.run(`document.body.innerText.includes('${words}')`))
  const open = (section: string) =>
    home.run(`history.pushState({}, '', '/settings/${section}'); dispatchEvent(new PopStateEvent('popstate'))`)

  await open('workspaces')
  await says('It runs an older release')
  await open('updates')
  await click('Look for updates')
  await says('From 0.0.8 to 0.0.9')
  await says('Coding engines on this computer')
  await click('Update')
  await says('Waits for 1 chat')
  await click('Look for updates')
  await says('You can update it once what goes on below has ended')
  await says('Done: 0.0.9')
  const updates = office.asked().filter(({ method, url }) => method === 'POST' && url === '/api/updates/server')
  assert.equal(updates.length, 1)
  await click('Look for updates')
  await says('There is nothing to update')

  office.endSessions()
  await open('workspaces')
  await click('Change…')
  await click('Try now')
  await says('isn’t signed in there')
  await office.stop()
  await click('Try now')
  await says('Doesn’t answer just now')
  await says('It doesn’t yet')
})
