import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'
import type { AskedEntry } from '../server/control.ts'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('the app opens the Cloud that the bots moved to, also when that sleeps or was away', async (t) => {
  const { world, hosted, home, file, opened, start, launch, mailedCode } = await startWorld(t)
  const cloud = await world.cloud({ name: 'My Cloud', of: ['ana@example.com'], wakesMs: 1_000 })
  const acme = await world.cloud({ name: 'Acme', kind: 'team' })
  const studio = await world.cloud({ name: 'Studio', of: ['ana@example.com'] })

  const first = await start()
  await first.signIn('ana@example.com')
  await first.becomes('connected')
  const { account } = (await first.page.run('fwb.cloudAccount.state()')) as { account: { id: string } }
  const firstApp = 'fetch("/api/local-apps").then((answer) => answer.json()).then(({ apps }) => apps[0].id)'
  const notes = await first.page.run(firstApp)
  await first.page.run(`fwb.appInstall.install(${JSON.stringify({ id: notes, name: 'Notes' })})`)
  first.app.kill('SIGTERM')
  await first.app.ended
  // A move that is over to the last request.
  const moved = { v: 1, phase: 'done', forgot: true, cloud: { origin: cloud.origin, account: account.id } }
  writeFileSync(file('one-home.json'), JSON.stringify(moved))
  writeFileSync(file('places-together.json'), '{"v":1,"on":true}')

  const asked = (server: { asked(): readonly AskedEntry[] }, path: string) =>
    server.asked().filter(({ url }) => url.endsWith(path))
  cloud.power().sleep()
  const since = Date.now()
  const update = { kind: 'update', since, until: since + 600_000, expectedAt: since + 60_000 }
  hosted.clouds().change(cloud.identity(), { operation: update })
  hosted.clouds().end(studio.identity())
  // Its page hung until the app was ended, so it waits for the person.
  const places = JSON.parse(readFileSync(file('environments-custom.json'), 'utf8'))
  const { id } = places.environments.find(({ home }: { home?: boolean }) => home)
  writeFileSync(file('environments-custom.json'), JSON.stringify({ ...places, activeId: id }))
  writeFileSync(file('doubted-place.json'), JSON.stringify({ server: id, surely: true }))
  const codes = () => asked(hosted, '/pairing').length
  const codesBefore = codes()
  const second = await start({ showing: 'It stopped responding last time' })
  const tryAgain = `[...document.querySelectorAll('button')].find((one) => one.innerText === 'Try again').click()`
  await (await second.pages.at('http://127.0.0.1')).run(tryAgain)
  second.page = await second.pages.showing('Signed in as its owner')
  assert.equal(asked(hosted, '/wake').length, 1)
  assert.ok(codes() - codesBefore <= 2, 'one for the window, and one for shared folders while that stood here')

  // What a proxy says in place of My Cloud's page is no page of it.
  cloud.wish({ wishes: [{ at: 'GET /chats', answer: { proxy: 502 } }] })
  void second.page.run(`history.replaceState(0, '', '/chats/zelk'); location.reload()`).catch(() => {})
  await until('a page of its own', () => second.page.run(`location.pathname === '/'`).catch(() => false))
  await second.pages.showing('Signed in as its owner')

  /** A busy desktop can close a menu before anything is chosen in it, and the person opens it again. */
  async function choose(name: string, leadsTo: string) {
    const open = async (limitMs?: number) => {
      void second.page.run('fwb.workspaces.menu()').catch(() => {})
      await second.pages.pick(name, 'Acme · ')
      return second.pages.showing(leadsTo, limitMs)
    }
    return open(30_000).catch(() => open())
  }
  // One that has ended goes from the list when the person says so twice. A double click says it once.
  const ended = await choose('Studio', 'Studio has ended')
  const press = (words: string, detail: number) =>
    ended.run(`
      buttons = [...document.querySelectorAll('button')].filter((one) => one.innerText.startsWith('${words}'))
      buttons[0].dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: ${detail} }))
      buttons[0].disabled`)
  await press('Bills and payment', 1)
  await until('where to pay for it', () => opened().at(-1)?.endsWith('/cloud'))
  await press('Remove from list', 1)
  assert.equal(await press('Yes, remove', 2), false)
  await press('Yes, remove', 1)
  await second.pages.showing('Signed in as its owner')

  // The team's Cloud is away, and opens by itself once it is back.
  acme.wish({ wishes: [{ fate: 'never' }] })
  await choose('Acme', 'Acme doesn’t answer')
  assert.match(readFileSync(file('home-place.json'), 'utf8'), /^{"team":"[^"]+"}$/)
  acme.wish({ wishes: [] })
  const team = await second.pages.showing('Signed in as its member')
  assert.deepEqual([...new Set(asked(acme, '/api/health').map(({ headers }) => headers['x-kiv-background']))], ['1'])

  // Another account finds neither that Cloud nor the way back to it, until the first one has its turn again.
  await team.run('fwb.accountSheet.open()')
  const { run } = await second.pages.showing('Another account')
  await run(`fwb.accounts.addStart('ben@example.com')`)
  const { view } = Object(await run(`fwb.accounts.addVerify('${mailedCode()}')`))
  const { environments } = JSON.parse(readFileSync(file('environments-custom.json'), 'utf8'))
  assert.deepEqual(
    environments.map(({ name }: { name: string }) => name),
    ['Acme'],
  )
  // Nor the copy that the bots left here.
  await second.pages.showing('Your bots live on in the Cloud of another account')
  await run(`fwb.accounts.signOut('${view.active.id}')`)
  const back = await second.pages.showing('Signed in as its owner')
  await cloud.stop()
  await second.pages.showing('My Cloud is busy. It should be back at')
  await cloud.start()
  cloud.power().doze()
  await back.run(`dispatchEvent(new Event('online'))`)
  await second.pages.showing('My Cloud sleeps. It wakes when you write.')
  await cloud.power().wake()
  void back.run('fwb.workspaces.thisComputer()').catch(() => {})
  await second.pages.showing('Your team is at home')
  // The bots of My Cloud stand below its own, and one of them is talked to from here.
  const here = await second.pages.showing('My Cloud\nZ\nZelk')
  await here.run(`document.querySelector('[data-to^="/there/cloud/"]').click()`)
  await until('its page to listen', () =>
    cloud.asked().some(({ url, headers }) => headers.authorization && url.startsWith('/api/events')),
  )
  // It sleeps all the same, which breaks what is open there, and only the person's word wakes it.
  cloud.power().sleep()
  await cloud.stop()
  await second.pages.showing('My Cloud sleeps. It wakes when you write.')
  await cloud.start()
  cloud.power().sleep()
  await here.run(`document.querySelector('.composer textarea').value = 'Good morning'`)
  await here.run(`document.querySelector('.composer').requestSubmit()`)
  await until('its answer', () => here.run(`document.querySelector('.row.bot p')?.innerText === 'Good morning'`))

  // What stayed with the copy that the bots left is beside My Cloud.
  await launch([`marlzelk://app/${notes}?window=1`]).ended
  const pad = await second.pages.at(`http://127.0.0.1:8799/local-app?id=${notes}`)
  await until('the note pad', () => pad.run(`Boolean(document.querySelector('textarea'))`))
  const there = await second.pages.showing('Signed in as its owner')
  const shownHere = home.record().filter(({ url }) => url === '/')
  assert.equal(shownHere.length, 1, 'only before the bots moved')

  // Whoever signs out beside others on this computer reads where their own are.
  void there.run('fwb.workspaces.thisComputer()').catch(() => {})
  const beside = await second.pages.showing('Your team is at home')
  await beside.run('fwb.cloudAccount.signOut()')
  await second.pages.showing('Sign in to be with them again')
  second.app.kill('SIGTERM')
  await second.app.ended
  assert.doesNotMatch(home.log(), /[2-9A-Z]{4}(-[2-9A-Z]{4}){2}/)
})
