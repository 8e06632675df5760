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
  await page.run(`fwb.cloudAccount.signInStart('Ana@Example.com')`)
  const { code } = JSON.parse(readFileSync(join(hosted.dataDir, 'mail.log'), 'utf8'))
  await page.run(`fwb.cloudAccount.signInVerify('${code}')`)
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
  await cloud.run('fwb.cloudPlan.signIn()')
  await cloud.run('fwb.cloudPlan.signIn()')
  const [first, again] = opened().slice(-2)
  assert.match(first ?? '', /\/cloud\/desktop\?code=/)
  assert.equal(again, first)
})
