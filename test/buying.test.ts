import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { startApp, until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('the person signs in by a mailed code, buys a plan in their browser, and opens the Cloud that it brings', async (t) => {
  const { world, hosted, home, file, opened, showNotes, start } = await startWorld(t)
  const notes = await showNotes()
  const { page, pages, account, becomes } = await start({ args: ['marlzelk://cloud'], showing: 'Zelk Cloud' })
  const shows = (section: string) =>
    until(section, async () => (await page.run('location.pathname')) === `/settings/${section}`)
  await shows('cloud')

  await becomes('signed-out')
  const click = (what: string) => page.run(`document.querySelector('${what}').click()`)
  // Buying begins with a sign-in, which can fail.
  hosted.wish({ wishes: [{ at: 'POST /api/cloud/desktop/authorize', answer: { proxy: 502 } }] })
  await click('[data-to="/settings/plan"]')
  await pages.showing('A Cloud for your bots')
  await click('main form button')
  await pages.showing('If no browser opened')
  hosted.wish({})
  await click('[data-to="/settings/account"]')
  await until('its field', () => page.run(`Boolean(document.querySelector('main [name="email"]'))`))

  const send = async (field: string, typed: string, button: string) => {
    await page.run(`document.querySelector('main [name="${field}"]').value = '${typed}'`)
    await page.run(
      `[...document.querySelectorAll('main form button')].find((one) => one.innerText === '${button}').click()`,
    )
  }
  await pages.showing('Your e-mail address')
  await send('email', 'Ana@Example.com', 'Send a code')
  await pages.showing('A code is on its way')
  await page.run(`[...document.querySelectorAll('button')].find((one) => one.innerText === 'Send it again').click()`)
  await pages.showing('The code is on its way to you')
  const mails = readFileSync(join(hosted.dataDir, 'mail.log'), 'utf8').trim().split('\n')
  assert.equal(mails.length, 2)
  await send('code', JSON.parse(mails[1] ?? '').code, 'Sign in')
  await becomes('connected')
  const bought = await page.run(`fwb.cloudAccount.checkout('pro', 'app_card')`)
  assert.equal((bought as { outcome: string }).outcome, 'opened')
  assert.match(opened().at(-1) ?? '', /^https:\/\/checkout\.payments\.example\//)
  await page.run(`fwb.cloudAccount.setLook('Studio', 'teal')`)

  // Started again with the link, the running app goes on with the purchase; other links of its kind only bring it forward.
  for (const link of ['marlzelk://cloud?x=1', 'marlzelk://cloud'])
    await startApp(home, [link], { HOME: home.folder }).ended
  await shows('cloud-add')

  // Nobody who has paid is asked to pay again while the service takes its time.
  const { deviceId, ...who } = Object(await account('state'))
  const session = {
    ...who,
    cloudContractVersion: 1,
    device: { id: deviceId },
    cloud: { purchase: { state: 'confirming' } },
  }
  hosted.wish({ wishes: [{ at: 'GET /api/cloud/desktop/session', answer: { status: 200, body: session } }] })
  const paid = await pages.showing('Your payment has arrived')
  assert.doesNotMatch(String(await paid.run('document.body.innerText')), /^Buy|checkout/m)
  hosted.wish({})

  const body = JSON.stringify({ email: 'ana@example.com', plan: 'pro' })
  await world.fetch(`${hosted.origin}/cloud/pay`, { method: 'POST', body })
  await notes.click('Studio is ready')
  const cloud = await pages.showing('Signed in as its owner')
  const { environments, activeId } = JSON.parse(readFileSync(file('environments-custom.json'), 'utf8'))
  const [{ id, name, color }] = environments
  assert.deepEqual([environments.length, name, color, id], [1, 'Studio', 'teal', activeId])

  // The service ends the sign-in: its Cloud stays on screen, and leads to a new one however often they ask.
  const ended = { status: 401, body: { error: 'invalid_token' } }
  hosted.wish({ wishes: [{ at: 'GET /api/cloud/desktop/session', answer: ended }] })
  await cloud.run('fwb.cloudPlan.keep()')
  await cloud.run(`history.pushState(null, '', '/settings/plan'); dispatchEvent(new Event('popstate'))`)
  await pages.showing('Your sign-in on this computer has ended')
  await cloud.run(`document.querySelector('main .group button').click()`)
  await until('the browser', () => opened().at(-1)?.includes('/cloud/desktop?code=') === true)
  await cloud.run('fwb.cloudPlan.signIn()')
  const [first, again] = opened().slice(-2)
  assert.match(first ?? '', /\/cloud\/desktop\?code=/)
  assert.equal(again, first)
})

test('a trial’s end is told once a day below the bots, and the plan shows what is left, on My Cloud’s page too', async (t) => {
  const { world, hosted, start } = await startWorld(t)
  await world.cloud({ name: 'Studio', of: ['ana@example.com'] })
  const { page, pages, account, signIn, becomes } = await start()
  await signIn('ana@example.com')
  await becomes('connected')

  const { deviceId, machine, ...who } = Object(await account('state'))
  const endsAt = Date.now() + 86_400_000
  const cloud = {
    ...{ state: 'ready', origin: machine.origin },
    trial: { state: 'ending', tier: 'max', endsAt, keep: 'portal' },
    credit: { state: 'active', grantedUsd: 5, remainingUsd: 3.2 },
    usage: { tier: 'max', resetsAt: endsAt, meters: [{ kind: 'storage', used: 90, max: 100 }] },
    room: { id: 'full', cause: { kind: 'disk', usedGb: 90, capGb: 100 }, tip: true },
  }
  const entitlement = { ...who.entitlement, plan: 'pro', tier: 'max', status: 'active', expiresAt: endsAt }
  async function answers(more: object) {
    const body = {
      ...who,
      entitlement,
      cloudContractVersion: 1,
      device: { id: deviceId },
      cloud: { ...cloud, ...more },
    }
    hosted.wish({ wishes: [{ at: 'GET /api/cloud/desktop/session', answer: { status: 200, body } }] })
    await account('refresh')
  }
  await answers({})
  const reload = async () => {
    await page.run('location.reload()').catch(() => {})
    return pages.showing('Your team is at home')
  }
  await reload()
  const { run } = await pages.showing('You try Max for free until')
  const close = `[...document.querySelectorAll('button')].find((one) => one.innerText === 'Close').click()`
  await run(close)
  await until('the card’s end', async () => !String(await run('document.body.innerText')).includes('You try Max'))
  await reload()
  assert.equal(Object(await page.run('fwb.cloudPlan.state()')).notice, undefined)

  page.run('fwb.cloudAccount.connectHome()').catch(() => {})
  const there = await pages.showing('Signed in as its owner')
  await there.run(`history.pushState(null, '', '/settings/plan'); dispatchEvent(new Event('popstate'))`)
  for (const words of ['Your Cloud is nearly full', '$3.20 of $5 left', '90 of 100 GB']) await pages.showing(words)
  // Nobody tells that page of a change.
  hosted.wish({})
  await there.run(close)
  await pages.showing('You pay nothing')
})

test('somebody who has no Cloud but a team’s is offered a plan of their own', async (t) => {
  const { world, start } = await startWorld(t)
  await world.cloud({ name: 'Acme', kind: 'team' })
  const { pages, signIn } = await start()
  await signIn('ana@example.com')
  const team = await pages.showing('Signed in as its member')
  await team.run(`fwb.rail.openComputer('plan')`).catch(() => {})
  const { run } = await pages.showing('You pay for no plan.')
  await until('a plan to buy', async () => /^Buy$/m.test(String(await run('document.body.innerText'))))
})
