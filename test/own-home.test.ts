import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('a server that the person chooses becomes their bots’ home, until they take it off the list', async (t) => {
  const { world, home, file, start } = await startWorld(t)
  const garage = await world.server({ name: 'Garage server' })
  const json = (path: string) => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : null)
  const phase = () => json(file('own-home.json'))?.phase
  // They came home from My Cloud before, and nobody has closed what is said of that.
  const cloud = { origin: 'https://127.0.0.1', account: 'ana', machine: 'https://127.0.0.1', id: 'cloud' }
  mkdirSync(dirname(file('one-home.json')), { recursive: true })
  writeFileSync(file('one-home.json'), JSON.stringify({ v: 1, phase: 'back', kept: true, cloud }))

  const first = await start()
  await first.becomes('signed-out')
  const rover = JSON.stringify({ id: 'rover', name: 'Rover' })
  await first.page.run(`fetch('/api/bots', {
    method: 'POST', headers: { 'content-type': 'application/json' }, body: '${rover}',
  })`)
  // Each page gives way to the next one.
  await first.page.run(`fwb.workspaces.add('link', '${garage.origin}', '${garage.admit()}')`).catch(() => {})
  const there = await first.pages.showing('Signed in as its owner')
  await there.run('fwb.workspaces.thisComputer()').catch(() => {})
  const here = (script: string) =>
    until(script, async () => (await first.pages.showing('Your team is at home')).run(script).catch(() => undefined))
  await here(`fwb.workspaces.local.create('Café')`)
  await here(`fwb.workspaces.state().then(({ profileName }) => profileName === 'Café')`)
  const id = await here('fwb.workspaces.homeOffers().then(([id]) => id)')
  // The page can give way to the next one with the answer.
  await until('the choice', async () => {
    const page = await first.pages.showing('Your team is at home')
    await page.run(`fwb.workspaces.makeHome('${id}')`).catch(() => {})
    return json(file('own-home-choice.json'))
  })
  assert.equal(phase(), undefined, 'another workspace runs')

  // The new home's page can come before the answer.
  const last = await first.pages.showing('Your team is at home')
  await last.run('fwb.workspaces.thisComputer()').catch(() => {})
  await until('the end of the move', () => phase() === 'done')
  const moved = json(join(home.folder, 'data/moved.json'))
  assert.deepEqual([moved.cloud, moved.place], [garage.origin, 'Garage server'])
  // This computer's page shows him as well, and what the person wrote comes along by a page that goes again.
  const withRover = async () => {
    const found = await first.pages.at(garage.origin)
    const isThere = await found.run(`document.body.innerText.includes('Rover')`).catch(() => false)
    return isThere ? found : undefined
  }
  // Settings here show what bots there may use, and can end it.
  await (await until('Rover there', withRover)).run('fwb.workspaces.thisComputer()').catch(() => {})
  await here('fwb.computerSharing.browsing().then((lent) => lent !== null)')
  const ours = await first.pages.showing('Your team is at home')
  await ours.run(`fwb.environments.switch('${id}')`).catch(() => {})
  const page = await until('Rover there again', withRover)

  void page.run('fwb.workspaces.menu()').catch(() => {})
  for (const [text, button] of [
    ['Connect to another', 'Forget “Garage server”…'],
    ['Remove Garage server', 'Remove'],
  ] as const) {
    const box = await first.pages.showing(text)
    assert.doesNotMatch(String(await box.run('document.body.innerText')), /This computer/)
    const press = `[...document.querySelectorAll('[data-row], button')].find((one) => one.innerText === '${button}')`
    // It hears no click before it stands.
    await box.run(`setInterval(() => ${press}?.click(), 200)`)
  }
  const back = await first.pages.showing('Your team is at home')
  assert.match(String(await back.run('document.body.innerText')), /Rover/)
  await until('this computer to go on', () => phase() === 'back' && json(file('own-home-choice.json')) === null)
  assert.equal(existsSync(join(home.folder, 'data/moved.json')), false)
  const said = await here('fwb.cloudSendPage.notice().then(({ move }) => move.elsewhere)')
  assert.deepEqual(said, { name: 'Garage server' })
})
