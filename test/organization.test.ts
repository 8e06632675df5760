import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { test } from 'node:test'
import { usual } from '../server/organization/gives.ts'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('a computer that its organization knows has its models and logo, also while the portal is away; one click ends it', async (t) => {
  const { world, home, file, start, approve, opened } = await startWorld(t)
  const acme = await world.organization({ name: 'Acme Works' })
  const saved = file('company-connection.bin')

  let { app, pages, page, post } = await start()
  const goTo = (path: string) =>
    page.run(`history.pushState(null, '', '${path}'); dispatchEvent(new PopStateEvent('popstate'))`)
  const state = () => page.run('fwb.organization.state()') as Promise<{ status: string; messageCodes?: string[] }>
  const becomes = (status: string) => until(status, async () => (await state()).status === status)
  const engines = async () =>
    page.run(`fetch('/api/instances').then((answer) => answer.json())
      .then(({ instances }) => instances.map(({ displayName }) => displayName))`)
  const says = async (text: string, answer: string) => {
    const [bot] = (await page.run(`fetch('/api/bots').then((answer) => answer.json()).then(({ bots }) => bots)`)) as {
      id: string
    }[]
    await post(`/api/bots/${bot?.id}/messages`, { text })
    await goTo('/')
    await pages.showing(answer)
    await goTo('/settings/organization')
  }

  await goTo('/settings/organization')
  await pages.showing('The address of its portal')
  await page.run(`fwb.organization.begin({ portalOrigin: '${acme.origin}' })`)
  const code = new URL(await until('the browser', () => opened().at(-1))).searchParams.get('code') ?? ''
  await pages.showing(code)
  assert.equal(existsSync(saved), false)
  await approve('ana@example.com')
  await becomes('connected')
  await pages.showing('acme-large, acme-small')
  const logo = () => page.run(`document.querySelector('.organization img')?.naturalWidth`)
  await until('the logo', logo)
  assert.deepEqual(await engines(), ['Built-in', 'Acme Works (openai)'])
  await says('ask acme-small: Hello', 'Hello — acme-small of Acme Works')

  // What the organization forbids ends at once.
  const isLinked = () => page.run('fwb.companion.state().then(({ enabled }) => enabled)')
  await page.run('fwb.companion.start()')
  assert.equal(await isLinked(), true)
  const { policy } = usual()
  acme.wish({ organization: { policy: { ...policy, version: 2, remoteAccess: false } } })
  await page.run('fwb.organization.refresh()')
  await until('the end of the phone link', async () => !(await isLinked()))
  await assert.rejects(page.run('fwb.companion.start()'), /Acme Works does not allow remote access/)
  await goTo('/settings/phone')
  await pages.showing('Acme Works does not allow remote access to this computer')

  // The next day, before there is a network.
  app.kill('SIGTERM')
  await app.ended
  await acme.stop()
  ;({ app, pages, page, post } = await start())
  await becomes('unavailable')
  await goTo('/settings/organization')
  await pages.showing('Its portal doesn’t answer')
  assert.deepEqual([await logo(), await engines()], [64, ['Built-in', 'Acme Works (openai)']])
  await acme.start()
  await page.run('fwb.organization.refresh()')
  await becomes('connected')

  acme.wish({ wishes: [{ at: 'GET /api/desktop/session', answer: { proxy: 403 } }] })
  await page.run('fwb.organization.refresh()')
  await becomes('unavailable')
  assert.equal(((await engines()) as string[]).length, 2)
  acme.wish({ wishes: [{ at: 'GET /api/desktop/session', answer: { status: 401, body: { error: 'invalid_token' } } }] })
  await page.run('fwb.organization.refresh()')
  await becomes('reauth-required')
  await pages.showing('Your sign-in has ended')
  assert.deepEqual(await engines(), ['Built-in'])
  await says('Hello', 'Hello')

  acme.wish({})
  await page.run('fwb.organization.refresh()')
  await becomes('connected')
  assert.equal(acme.devices().live().length, 1)
  void page.run('fwb.organization.disconnect()').catch(() => {})
  app.kill('SIGTERM')
  await app.ended
  assert.deepEqual([acme.devices().live(), existsSync(saved)], [[], false])
  ;({ page } = await start({ args: ['marlzelk://organization'], showing: 'The address of its portal' }))
  assert.deepEqual(await state(), { status: 'signed-out' })
  assert.doesNotMatch(home.log(), /kiv_(organization|models)_/)
  assert.doesNotMatch(readFileSync(`${home.folder}/data/organization.json`, 'utf8'), /kiv_/)
})
