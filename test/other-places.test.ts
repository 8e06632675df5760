import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import { serverKey } from '../desktop/places/places-together/listed-bots.ts'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

/** Written as the app is about to end. */
const LATE = 'Cancel the order'

test('a bot at a server of the person’s own answers on this computer’s page, over one session that outlives no app', async (t) => {
  const { world, home, file, start } = await startWorld(t)
  const office = await world.server({ name: 'Office' })
  const key = serverKey(office.identity())
  const first = await start()
  await first.signIn('ana@example.com')
  await first.becomes('connected')
  const { account } = (await first.page.run('fwb.cloudAccount.state()')) as { account: { id: string } }
  // The page gives way to the server's, which signs the window in.
  await first.page.run(`fwb.workspaces.add('link', '${office.origin}', '${office.admit()}')`).catch(() => {})
  const there = await first.pages.showing('Signed in as its owner')
  const { bots } = (await there.run(`fetch('/api/bots').then((answer) => answer.json())`)) as {
    bots: { id: string; threadId: string; name: string }[]
  }
  await there.run(`fetch('/api/bots/${bots[0]?.id}', {
    method: 'PATCH',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ avatarUrl: document.createElement('canvas').toDataURL() }),
  })`)
  await there.run('fwb.workspaces.thisComputer()').catch(() => {})
  await first.pages.showing('Your team is at home')
  first.app.kill('SIGTERM')
  await first.app.ended

  // As an earlier launch left it, so that this one needn't wait until it may ask the server.
  const { environments } = JSON.parse(readFileSync(file('environments-custom.json'), 'utf8'))
  const seen = { name: 'Office', kind: 'own-server', lastSeenAt: 1, bots: bots.map((bot) => ({ ...bot, look: {} })) }
  writeFileSync(file('places-together.json'), '{"v":1,"on":true}')
  writeFileSync(
    file('places-seen.json'),
    JSON.stringify({
      v: 1,
      pins: { [environments[0].id]: office.identity() },
      seen: { [account.id]: { [key]: seen } },
    }),
  )

  /** On this computer's page, once the server has said that it can. */
  async function makeBotThere({ run }: Awaited<ReturnType<typeof start>>['page']) {
    const places = `fwb.placesTogether.state().then(({ places }) => places)`
    await until('the server', () =>
      run(`${places}.then((all) => all.some(({ key, newBot }) => key === '${key}' && newBot))`),
    )
    await run(`[...document.querySelectorAll('button')].find((button) => button.innerText === 'New bot').click()`)
    const form = `document.querySelector('dialog form')`
    await until('its question', () => run(`Boolean(${form})`))
    await run(`${form}.elements.name.value = 'Ada'; ${form}.elements.place.value = '${key}'`)
    // A double click makes one.
    await run(`${form}.requestSubmit(); ${form}.requestSubmit()`)
    await until('the new bot', () => run(`document.querySelector('main header')?.innerText.includes('Ada')`))
    const there = `fetch('/api/in-place/${key}/api/bots').then((answer) => answer.json())`
    const { bots } = (await run(there)) as { bots: { name: string }[] }
    assert.equal(bots.filter(({ name }) => name === 'Ada').length, 1)
  }

  const sessions = []
  for (const words of ['Before the end', 'After it']) {
    const { app, page } = await start()
    const click = `document.querySelector('[data-to="/there/${key}/${bots[0]?.id}"]')`
    await until('the bot in the list', () => page.run(`Boolean(${click})`))
    const isWaiting = `Object.keys(localStorage).some((name) => name.startsWith('kiv-unsent'))`
    await until('what waited', async () => !(await page.run(isWaiting)))
    await page.run(`${click}.click()`)
    await until('its conversation', () =>
      page.run(`Boolean(document.querySelector('main header')?.innerText.includes('Office'))`),
    )
    await until('its picture in the list', () => page.run(`Boolean(${click}.querySelector('img'))`))
    const composer = `document.querySelector('.composer')`
    await page.run(`${composer}.querySelector('textarea').value = '${words}'; ${composer}.requestSubmit()`)
    // Also above the answer to what waited, which takes longer and can come after it.
    const answers = `[...document.querySelectorAll('.row.bot p')].map((row) => row.innerText)`
    await until('its answer', async () => ((await page.run(answers)) as string[]).includes(words))
    if (sessions.length === 1)
      assert.ok(String(await page.run(`document.querySelector('.talk').innerText`)).includes(LATE))
    const devices = `fetch('/api/in-place/${key}/api/auth/sessions').then((answer) => answer.json())`
    const listed = (await page.run(devices)) as { sessions: { id: string; label: string }[] }
    sessions.push(listed.sessions.filter(({ label }) => label === "This computer's window").map(({ id }) => id))
    const itsPage = `new Promise((done) => {
      const frame = Object.assign(document.createElement('iframe'), { src: '/api/in-place/${key}/pair' })
      frame.onload = () => done(frame.contentDocument)
      document.body.append(frame)
    })`
    assert.equal(await page.run(itsPage), null, 'a page of the server’s counts as this computer’s own')
    if (sessions.length === 2) {
      await makeBotThere(page)
      const press = (to: string) =>
        until(to, () =>
          page.run(`{ const to = document.querySelector('[data-to="${to}"]'); to?.click(); Boolean(to) }`),
        )
      const shows = (bot: string) => page.run(`document.querySelector('main header')?.innerText.includes('${bot}')`)
      async function toSettingsAndBack() {
        await press('/settings')
        await press('/')
      }
      await toSettingsAndBack()
      await until('the bot that was open', () => shows('Ada'))
      // The person takes its place off the list.
      await page.run(`fwb.placesTogether.setPlace('${key}', false)`)
      await until('a bot of this computer’s', () => toSettingsAndBack().then(() => shows('Zelk')))
    } else {
      // Refused for good, it would keep back all that is written to that place from then on.
      const gone = { status: 409, body: { error: 'Zelk moves to Studio' } }
      office.wish({ wishes: [{ at: 'POST /api/bots', answer: gone }] })
      await page.run(`${composer}.querySelector('textarea').value = 'Are you there?'; ${composer}.requestSubmit()`)
      await until('it to come back', () => page.run(`${composer}.querySelector('textarea').value === 'Are you there?'`))
      office.wish({ wishes: [{ at: 'POST /api/bots', answer: { proxy: 502 } }] })
      await page.run(`${composer}.querySelector('textarea').value = '${LATE}'; ${composer}.requestSubmit()`)
      await until('it to wait', () => page.run(isWaiting))
    }
    app.kill('SIGKILL')
    await app.ended
    office.wish({})
  }
  assert.deepEqual(
    sessions.map((ids) => ids.length),
    [1, 1],
  )
  assert.notDeepEqual(sessions[0], sessions[1])

  // Not along the links that the engine's folder has into the home.
  const holding = spawnSync('grep', ['-rlE', 'kiv_session_[[:alnum:]_-]{43}', home.folder], { encoding: 'utf8' })
  assert.equal(holding.stdout, '')
})
