import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { test } from 'node:test'
import { serverKey } from '../desktop/places/places-together/listed-bots.ts'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('a bot that the person moves to their server lives there after the app was killed at its switch, and comes back', async (t) => {
  const { world, home, file, start } = await startWorld(t)
  const mac = await world.server({ name: 'Mac mini' })
  const key = serverKey(mac.identity())
  const list = file('places-together.json')
  mkdirSync(dirname(list), { recursive: true })
  writeFileSync(list, '{"v":1,"on":true}')

  const first = await start()
  await first.becomes('signed-out')
  const post = (route: string, body: object) =>
    first.page.run(`fetch('${route}', {
      method: 'POST', headers: { 'content-type': 'application/json' }, body: '${JSON.stringify(body)}',
    }).then(({ ok }) => ok)`)
  assert.equal(await post('/api/bots', { id: 'rover', name: 'Rover' }), true)
  assert.equal(
    await post('/api/routines', { id: 'r1', botId: 'rover', title: 'r1', prompt: 'Look.', every: 2_000 }),
    true,
  )
  // The page gives way to the server's, which signs the window in.
  await first.page.run(`fwb.workspaces.add('link', '${mac.origin}', '${mac.admit()}')`).catch(() => {})
  const there = await first.pages.showing('Signed in as its owner')
  void there.run('fwb.workspaces.thisComputer()').catch(() => {})
  const { run } = await first.pages.showing('Your team is at home')
  await until(
    'the server',
    async () => Object(await run('fwb.placeMove.state()')).places[0]?.state === 'ready',
    120_000,
  )
  // The bots there work with those here once the person says so.
  const isPaired = () => mac.asked().some(({ url }) => url === '/api/bot-link/pair')
  const box = await first.pages.showing('Let the bots on Mac mini work with yours?')
  assert.equal(isPaired(), false)
  void box.run(`document.querySelector('[data-press="0"]').click()`).catch(() => {})
  await until('the link', isPaired)

  // It takes the bot, and the app never hears so.
  mac.wish({ wishes: [{ at: 'POST /api/bot-moves/rover', kill: first.app.pid }] })
  await run(`fwb.placeMove.start('rover', '${key}')`)
  await first.app.ended
  mac.wish({})

  const { page } = await start()
  const stands = async () => Object(await page.run('fwb.placeMove.state()')).moves.at(-1)
  const isDone = async () => (await stands())?.state === 'done'
  await until('the end of the move', isDone)
  assert.deepEqual(
    home.record().filter(({ method, url }) => method === 'DELETE' && url.includes('rover')),
    [],
  )
  const started = () => world.runs().filter(({ what }) => what === 'started')
  await until('its routine there', () => started().at(-1)?.place.name === 'Mac mini')

  // Whatever else there is to say waits, and the bot's own page has its way back.
  const press = (words: string) =>
    until(words, () =>
      page.run(`[...document.querySelectorAll('button')].some((one) => one.innerText === '${words}' && !one.click())`),
    )
  await until('what is said of it', async () =>
    String(await page.run(`document.querySelector('.told').innerText`)).startsWith('Rover lives in Mac mini now.'),
  )
  await page.run(`document.querySelector('[data-to="/chats/rover"]').click()`)
  await press('Bring it back')
  await until('its way back', async () => (await stands()).from?.key === key && (await isDone()))
  await until('its routine here', () => started().at(-1)?.place.name !== 'Mac mini')
  const dues = started().map(({ due }) => due)
  assert.equal(new Set(dues).size, dues.length, 'ran twice')
})
