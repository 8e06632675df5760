import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

interface State {
  readonly active: boolean
  readonly serverName?: string
}
const RELAY = 'http://127.0.0.1:8798'

test('another computer opens in this window, for nobody else here, until the person wants their own bots back', async (t) => {
  const { world, home, start, closeKeyring, openKeyring } = await startWorld(t, { hasControlPlane: true })
  const desk = await world.otherComputer({ name: 'Desk' })
  const { page, pages, post } = await start()
  assert.ok(await post('/api/bots', { name: 'Own bot' }))
  const pair = (code: string, from = page) =>
    from.run(`fwb.remoteClient.pair('${desk.address}', '${code}')`) as Promise<State>
  const code = desk.code()
  await assert.rejects(pair(code === '000000' ? '000001' : '000000'), /code is wrong/)
  assert.equal((await pair(code)).serverName, 'Desk')

  let there = await pages.showing('Your team at Desk')
  const [bot] = (await there.run(`fetch('/api/bots').then((answer) => answer.json()).then(({ bots }) => bots)`)) as {
    id: string
  }[]
  const write = `fetch('/api/bots/${bot?.id}/messages', {
    method: 'POST', headers: { 'content-type': 'application/json' }, body: '{"text":"Hello over there"}',
  }).then(({ status }) => status)`
  assert.equal(await there.run(write), 200)
  const says = (words: string) => until(words, () => there.run(`document.body?.innerText.includes('${words}')`))
  await says('Zelk:\\n\\nHello over there')

  // Any program on this computer can ask there.
  assert.deepEqual([(await fetch(`${RELAY}/api/bots`)).status, (await fetch(RELAY)).status], [403, 200])
  const ofPage = /^\/(\.well-known\/marlzelk\/environment|api\/(auth\/session|bots|events|threads)\b.*)$/
  assert.deepEqual(
    desk.asked().filter(({ url, who }) => who !== 'member' || !ofPage.test(url)),
    [],
    'the app itself asks nothing there',
  )

  // Without its saved keys, the app can't know whose window it is.
  await closeKeyring()
  await there.run('fwb.relaunch()')
  const locked = await pages.showing('Your team is at home')
  await assert.rejects(pair(desk.code(), locked), /keyring/)
  assert.equal(desk.devices.all().length, 1, 'no code is spent for nothing')
  await openKeyring()
  there = await pages.showing('Your team at Desk')

  await desk.stop()
  await there.run('location.reload()').catch(() => {})
  await says('can’t be reached')
  await desk.start()
  await says('Your team at Desk')
  for (const { id } of desk.devices.all()) desk.remove(id)
  await says('doesn’t let this computer in')

  await there.run('fwb.remoteClient.disconnect()')
  const own = await pages.showing('Your team is at home')
  await until('the bots of this computer', () => own.run(`document.body.innerText.includes('Own bot')`))
  const servers = home.record().filter(({ kind }) => kind === 'environment')
  assert.equal(servers.length, 3, 'none ran behind the window of another computer')
  assert.equal(
    spawnSync('grep', ['-rlE', 'kiv_companion_[A-Za-z0-9_-]{43}', home.folder], { encoding: 'utf8' }).stdout,
    '',
  )
})

test('a launcher of an app here waits for this computer’s bots, which are back in the workspace that was open', async (t) => {
  const { world, start, launch } = await startWorld(t, { hasControlPlane: true })
  const desk = await world.otherComputer({ name: 'Desk' })
  const { page, pages } = await start()
  const id = await page.run('fetch("/api/local-apps").then((answer) => answer.json()).then(({ apps }) => apps[0].id)')
  await page.run(`fwb.appInstall.install({ id: '${id}', name: 'Notes' })`)
  await page.run(`fwb.workspaces.local.create('Work')`)
  await (await pages.showing('Work\n\nYour team')).run(`fwb.remoteClient.pair('${desk.address}', '${desk.code()}')`)

  const there = await pages.showing('Your team at Desk')
  await launch([`marlzelk://app/${id}?window=1`]).ended
  await pages.showing('Marlzelk shows Desk now.')
  await there.run('fwb.remoteClient.disconnect()')
  await pages.showing('Work\n\nYour team')
})

test('what waits for one computer is never said to another, and gets there once that one is back', async (t) => {
  const { world, start } = await startWorld(t, { hasControlPlane: true })
  const [desk, lab] = [await world.otherComputer({ name: 'Desk' }), await world.otherComputer({ name: 'Lab' })]
  const { page, pages } = await start()
  async function go(to: typeof desk, name: string, from = page) {
    await from.run(`fwb.remoteClient.pair('${to.address}', '${to.code()}')`)
    return pages.showing(`Your team at ${name}`)
  }
  async function back(from: typeof page) {
    await from.run(`[...document.querySelectorAll('footer button')].at(-1).click()`)
    return pages.showing('Your team is at home')
  }
  const there = await go(desk, 'Desk')
  await desk.stop()
  await there.run(`{ const line = document.querySelector('textarea'); line.value = 'For Desk alone'
    line.dispatchEvent(new Event('input', { bubbles: true })); line.form.requestSubmit() }`)
  const told = await until('what is said of it', () => there.run(`document.querySelector('.notice').innerText`))
  assert.match(String(told), /kept and sent later/)
  assert.equal(await there.run(`document.querySelector('.conversation > .trouble').innerText`), '')
  const atLab = await go(lab, 'Lab', await back(there))
  await desk.start()
  const again = await go(desk, 'Desk', await back(atLab))
  await until('the answer', () => again.run(`document.body.innerText.includes('Zelk:\\n\\nFor Desk alone')`))
  assert.deepEqual(
    lab.asked().filter(({ method }) => method === 'POST'),
    [],
  )
})
