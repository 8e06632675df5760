import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { startWorld } from './support/world-app.ts'

test('a server is set up over SSH from Settings, is a place from then on, and leaves without a trace', async (t) => {
  const { world, start } = await startWorld(t)
  const attic = await world.ownMachine({ name: 'Attic' })
  attic.registry.offer('0.1.0')
  const { app, page, pages } = await start()
  const press = (words: string) =>
    page.run(`[...document.querySelectorAll('button')].find((one) => one.innerText === '${words}').click()`)
  await press('Settings')
  await pages.showing('Your places')
  await press('Your places')
  await pages.showing('Set up a server over SSH')
  await page.run(`document.querySelector('[name="target"]').value = 'attic'`)
  await press('Set up')
  await pages.showing('It is set up.')

  const places = () => page.run('fwb.environments.state().then(({ environments }) => environments.map(({ id }) => id))')
  const [id] = (await places()) as string[]
  const [server] = attic.pids()
  await page.run(`fwb.serverInstall.start({ target: 'attic' })`)
  await page.run(`new Promise((done) => fwb.serverInstall.onState(({ status }) => status !== 'running' && done()))`)
  const there = readFileSync(join(attic.home, '.marlzelk-server/port'), 'utf8').trim()
  const list = await fetch(`http://127.0.0.1:${there}/api/auth/sessions`)
  const { sessions } = (await list.json()) as { sessions: object[] }
  assert.deepEqual([await places(), attic.pids(), sessions.length], [[id], [server], 1])
  page.run(`fwb.environments.switch('${id}')`).catch(() => {}) // Its page is gone before it answers.
  await pages.showing('Signed in as its owner')
  app.kill('SIGTERM')
  await app.ended

  const again = await start({ showing: 'Signed in as its owner' })
  again.page.run(`fwb.rail.openComputer()`).catch(() => {})
  const here = await again.pages.showing('Your team is at home')
  const answer = here.run(`fwb.serverInstall.uninstall('${id}', true)`)
  assert.deepEqual(await answer, { ok: true }, 'no question holds it up')
  assert.equal(await here.run('fwb.environments.state().then(({ environments }) => environments.length)'), 0)
  assert.deepEqual([existsSync(join(attic.home, '.marlzelk-server')), attic.pids()], [false, []])
})
