import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { ownerAt } from './support/pass-between.ts'
import { startWorld } from './support/world-app.ts'

/** A box hears no click before it stands. */
const press = (button: string) =>
  `setInterval(() => [...document.querySelectorAll('button')].find((one) => one.innerText === '${button}')?.click(), 200)`

test('the person lets their own server use this computer, and one tap gives a bot of My Cloud what it asks for', async (t) => {
  const { world, home, file, start } = await startWorld(t, { isLent: true })
  const cloud = await world.cloud({ name: 'My Cloud' })
  const office = await world.server({ name: 'Office' })
  writeFileSync(join(cloud.dataDir, 'development-server.json'), JSON.stringify({ record: true }))
  mkdirSync(join(home.folder, 'notes'))
  writeFileSync(join(home.folder, 'notes/plan.md'), 'Water the plants')
  const { page, pages, signIn, becomes } = await start()
  await signIn('ana@example.com')
  await becomes('connected')
  const card = `import('/chat/computer-card.js').then(({ computerCard }) => {
    const cards = ['unsupported', 'off'].map((reason) => computerCard({ need: 'screen', reason, state: 'failed' }))
    return cards.map((card) => card.querySelectorAll('button').length)
  })`
  assert.deepEqual(await page.run(card), [0, 1], 'there is nothing to turn on where it can’t work')
  await page.run(`fwb.workspaces.add('link', '${office.origin}', '${office.admit()}')`).catch(() => {})

  const there = await pages.showing('Signed in as its owner')
  // What is the place's own opens first.
  await there.run(`document.querySelector('[data-to="/settings"]').click()`)
  const row = (words: string) =>
    `[...document.querySelectorAll('.setting')].find((one) => one.innerText.startsWith('${words}'))`
  await until('the switch', () => there.run(`Boolean(${row('Its bots may use this computer')})`))
  await there.run(`${row('Its bots may use this computer')}.click()`)
  const box = await pages.showing('Let Office use this computer?')
  assert.match(String(await box.run('document.body.innerText')), new RegExp(office.origin))
  await box.run(press('Allow'))
  await until('what it may use', () => there.run(`Boolean(${row('Folders and commands')})`))
  const { records } = JSON.parse(readFileSync(file('computer-sharing.json'), 'utf8')) as { records: object }
  const { folders, terminal, computer } = Object.values(records).find(({ own }) => own)
  assert.deepEqual([folders, terminal, computer], [[], false, true])

  await there.run(`${row('Folders and commands')}.querySelector('button').click()`).catch(() => {})
  const here = await pages.showing('What it did here')
  // Two clicks in a row: the second takes nothing of the first back.
  for (const what of ['run commands', 'use apps and screen'])
    await here.run(`${row(`Its bots may ${what}`)}.querySelector('input').click()`)
  for (const chosen of ['true true', 'true false']) {
    const asked = await pages.showing('Allow access')
    await asked.run(press('Allow access'))
    await until(chosen, async () => {
      const state = `fwb.computerSharing.servers().then(([{ id }]) => fwb.computerSharing.state(id))`
      const { terminal, computer } = Object(await here.run(state))
      return `${terminal} ${computer}` === chosen
    })
  }
  const heard = () => readFileSync(join(cloud.dataDir, 'development-server.log'), 'utf8').split('/disconnect"')[1]
  await here.run(`${row('Pause')}.click()`)
  await until('My Cloud to hear of the pause', () => heard()?.includes('/shared-computers/asks'))
  const owner = await ownerAt(world, cloud)
  const { bots } = Object((await owner.call('GET', '/api/bots?messages=0')).body)
  const asked = await owner.call('POST', `/api/bots/${bots[0].id}/messages`, { text: 'read notes/plan.md' })
  const asks = await pages.showing(`${bots[0].name} on My Cloud wants to use files on this computer`)
  await asks.run(press('Turn on'))
  await until('the text', async () => {
    const { messages } = Object((await owner.call('GET', `/api/threads/${Object(asked.body).threadId}/messages`)).body)
    return messages.at(-1).text === 'Water the plants'
  })
})
