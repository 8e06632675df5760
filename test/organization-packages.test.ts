import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('the organization’s bots come with a sign-in, also into other workspaces; a changed byte never does', async (t) => {
  const { world, home, start, approve, opened } = await startWorld(t)
  const acme = await world.organization({ name: 'Acme Works' })
  const library = join(home.folder, 'data/org-library')
  let { app, pages, page } = await start()
  const bots = () =>
    page.run(`fetch('/api/bots').then((answer) => answer.json())
      .then(({ bots }) => bots.map(({ name }) => name).sort().join())`)
  const states = () =>
    acme
      .devices()
      .live()
      .flatMap(({ packages = [] }) => packages.map(({ state, release, reason }) => [state, release, reason].join(' ')))

  await page.run(`fwb.organization.begin({ portalOrigin: '${acme.origin}' })`)
  await until('the browser', () => opened().length)
  await approve('ana@example.com')
  await until('the bot that everybody gets', async () => (await bots()) === 'Rhea,Zelk')
  await until('the portal to know', () => states()[0] === 'installed 1.0.0 ')
  const show = (section: string) =>
    page.run(`history.pushState(null, '', '/settings/${section}'); dispatchEvent(new PopStateEvent('popstate'))`)
  // A page has only so many ways to its server at a time: a visit gives back those that it took.
  for (let visits = 0; visits < 4; visits++) {
    await show('about')
    await until('another section', () => page.run(`!document.querySelector('main').innerText.includes('Acme Works')`))
    await show('organization')
    await pages.showing('Acme Works')
  }
  const settings = await pages.showing('Plans a trip by the house rules')
  await settings.run(`[...document.querySelectorAll('button')].find((one) => one.textContent === 'Add').click()`)
  await until('the bot that the person wants', async () => (await bots()) === 'Rhea,Tilda,Zelk')

  app.kill('SIGTERM')
  await app.ended
  await acme.stop()
  ;({ app, pages, page } = await start())
  assert.equal(await bots(), 'Rhea,Tilda,Zelk')

  const file = join(acme.dataDir, 'packages/reception.json')
  const document = JSON.parse(readFileSync(file, 'utf8'))
  const news = { ...document, version: '1.1.0', bots: [...document.bots, { name: 'Sven', skills: [] }] }
  writeFileSync(file, JSON.stringify(news, null, 2))
  acme.wish({ organization: { packages: { reception: 'changed' } } })
  await acme.start()
  const look = () => page.run('fwb.organization.refresh()')
  await until('the new release to fail', async () => {
    await look()
    return states().includes('failed 1.1.0 blob_unavailable')
  })
  assert.equal(await bots(), 'Rhea,Tilda,Zelk')
  assert.match(home.log(), /a package download failed; it stays unavailable until a later retry/)
  assert.doesNotMatch(home.log(), /Sven/)
  acme.wish({})
  await until('the new release', async () => {
    await look()
    return (await bots()) === 'Rhea,Sven,Tilda,Zelk'
  })

  // Its page is gone before it answers.
  void page.run(`fwb.workspaces.local.create('Café')`).catch(() => {})
  page = await pages.showing('Café')
  await until('the bots there', async () => String(await bots()).startsWith('Rhea,Sven'))

  writeFileSync(join(library, 'installed.json'), '{}')
  acme.wish({ organization: { packages: { reception: 'off' } } })
  await until('the bots to go that are taken back', async () => {
    await look()
    return (await bots()) === 'Zelk'
  })
  assert.notEqual(readdirSync(join(library, 'blobs')).length, 0)
  await page.run('fwb.organization.disconnect()')
  await until('the packages to go', () => !existsSync(join(library, 'catalog.json')))
  assert.deepEqual(
    [readdirSync(join(library, 'blobs')), readdirSync(library).sort()],
    [[], ['blobs', 'installed.json']],
  )
})
