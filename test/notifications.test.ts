import assert from 'node:assert/strict'
import { test } from 'node:test'
import { welcomeAda } from '../scripts/welcome-ada.ts'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('what bots say elsewhere reaches the person on their desktop, and a click leads back to that very chat', async (t) => {
  const { world, showNotes, start } = await startWorld(t)
  const office = await world.server({ name: 'Office' })
  await welcomeAda(world, office)
  const { page: first, pages } = await start()
  type Page = typeof first
  const notes = () => first.run('fwb.desktopNotifications.status().then(({ state }) => state)')
  assert.equal(await notes(), 'unsupported')
  const { note, click } = await showNotes()
  assert.equal(await notes(), 'on')

  /** Has a bot say something in a task of its own, while the person sees something else. */
  async function hear(page: Page, says: string, name: string) {
    const body = JSON.stringify({ text: says, threadId: name })
    const asked = `fetch('/api/bots').then((answer) => answer.json()).then(({ bots }) =>
      fetch('/api/bots/' + bots.find((bot) => bot.name === '${name}').id + '/messages',
        { method: 'POST', headers: { 'content-type': 'application/json' }, body: '${body}' }))`
    await page.run(`${asked}.then(({ ok }) => ok)`)
    // The service here reads no markup, and the app keeps it from doing so all the same.
    return note(says.replaceAll('<', '<\u2060'))
  }
  const opens = (page: Page, thread: string) =>
    until(`the chat ${thread}`, async () => String(await page.run('location.pathname')).endsWith(`/${thread}`))

  await first.run(`fwb.workspaces.local.create('Work')`)
  const work = await pages.showing('Work\n\nYour team')
  await hear(work, 'The tax return is done', 'Zelk')
  await work.run(`fwb.workspaces.add('link', '${office.origin}', '${office.admit()}')`).catch(() => {})
  const there = await pages.showing('Your team at Office. Signed in')
  const { body, hints } = await hear(there, '<i>dusted</i> & done', 'Ada')
  assert.deepEqual((hints['image-data'] as unknown[]).slice(0, 2), [256, 256])
  await there.run('fwb.workspaces.thisComputer()').catch(() => {})
  await pages.showing('Your team is at home')

  await click(body)
  await opens(await pages.showing('Your team at Office. Signed in'), 'Ada')
  await click('The tax return is done')
  await opens(await pages.showing('Work\n\nYour team'), 'Zelk')
})
