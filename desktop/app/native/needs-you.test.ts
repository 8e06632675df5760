import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { installNeedsYou } from './needs-you.ts'

test('the main window’s page alone fills the pill, and gets its answers', async () => {
  const { shell, inside, openPage } = createMemoryShell()
  const { windows, hub } = shell
  const other = inside(await openPage('http://127.0.0.1:8799/'))
  const main = inside(await openPage('http://127.0.0.1:8799/'))
  const [elsewhere, window] = windows.all()
  assert.ok(elsewhere && window)
  window.focus()
  let brought = 0
  const bringForward = () => {
    brought += 1
  }
  const clock = createMadeUpClock()
  const needsYou = installNeedsYou({ hub, windows, setAside() {}, mainWindow: () => window, bringForward, clock })
  needsYou.watch(window)

  other.tell('desktop:needs-you', { id: 'theirs', count: 1 })
  main.tell('desktop:needs-you', { id: 'ours', count: 1 })
  const pill = await until('the pill', () => windows.all()[2])
  const page = inside(pill.page)
  page.answerScripts(() => 36)
  elsewhere.focus()
  await until('the pill to show', () => pill.state().visible)

  for (const action of ['allow', 'open', 'reply']) {
    await clock.pass(500)
    page.tell('needs-you-pill:act', 'ours', action)
  }
  await until('the answers', () => main.received.length === 3)
  assert.deepEqual(main.received[0], ['needs-you:action', { id: 'ours', action: 'allow' }])
  assert.equal(brought, 2)
  // Whoever shows there next knows nothing of it, and an answer would be lost.
  await window.page.load('https://server.example/')
  await clock.pass(180)
  await until('the pill to hide', () => !pill.state().visible)

  main.tell('desktop:needs-you', { id: 'ours', count: 1 })
  await until('the pill to show again', () => pill.state().visible)
  window.focus()
  await clock.pass(180)
  await until('the pill to hide again', () => !pill.state().visible)

  // The app can live on without its window.
  elsewhere.focus()
  await until('the pill to show once more', () => pill.state().visible)
  window.destroy()
  await clock.pass(180)
  await until('the pill to hide with the window', () => !pill.state().visible)
  needsYou.close()
  assert.equal(pill.alive(), false)
})
