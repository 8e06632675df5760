import './support/real-owners.ts'
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openEditor, startAccessibility } from '../computer-driver/made-up-editor.ts'
import { createBus } from '../platform/linux/bus/bus.ts'
import { openDisplay } from '../platform/linux/display/display.ts'
import { until } from './support/app.ts'
import { ownerAt } from './support/pass-between.ts'
import { startWorld } from './support/world-app.ts'

/** The app beside an editor on a desktop that tells programs what others show. */
async function startBesideEditor(t: TestContext, how?: { isLent: boolean }) {
  process.env.XDG_SESSION_TYPE = 'x11'
  const world = await startWorld(t, how)
  const { DBUS_SESSION_BUS_ADDRESS: address = '' } = world.sessionEnv
  const bus = createBus({ address, log() {} })
  const accessibility = await startAccessibility(bus, address)
  const display = await openDisplay({ log: console.error })
  const editor = await openEditor({ display, bus, title: 'Notes' })
  t.after(async () => {
    await editor.close()
    display.close()
    await bus.close()
    accessibility.kill()
  })
  return { ...world, editor }
}

const isGone = (pid: number) => until(`the end of ${pid}`, () => !existsSync(`/proc/${pid}/cwd`), 4_000)

test('the person lets bots use the screen; they see and type there, also after a crash and a new start, and stop at once when told', async (t) => {
  const { start, file, editor } = await startBesideEditor(t)
  const { app, page, post } = await start()
  const record = () => JSON.parse(readFileSync(file('cua-connection.json'), 'utf8'))
  const shows = (text: string) =>
    until(`"${text}"`, async () => String(await page.run('document.querySelector("main").innerText')).includes(text))
  const open = (to: string) => page.run(`document.querySelector('[data-to="${to}"]').click()`)
  const turn = () =>
    page.run(`{
      const rows = [...document.querySelectorAll('label')]
      rows.find((row) => row.textContent.startsWith('Let bots use them')).querySelector('[role=switch]').click()
    }`)
  const say = (text: string) =>
    page.run(`(() => {
      const field = document.querySelector('.composer textarea')
      field.value = ${JSON.stringify(text)}
      field.form.requestSubmit()
    })()`)

  await open('/settings')
  await until('Lending', () => page.run(`Boolean(document.querySelector('[data-to="/settings/lending"]'))`))
  await open('/settings/lending')
  await shows('Apps and screen')
  const thoughtBetter = await page.run(`import('/shared/controls.js').then(async ({ toggle }) => {
    const answers = []
    const row = toggle('', { read: async () => false, change: () => new Promise((answer) => answers.push(answer)) })
    document.body.append(row)
    const box = row.querySelector('input')
    for (const _ of 'ab') box.click()
    for (const [at, on] of [[1, false], [0, true]]) await answers[at](on)
    await new Promise((next) => setTimeout(next))
    row.remove()
    return box.checked
  })`)
  assert.equal(thoughtBetter, false, 'a late answer to an earlier click turns no switch back')
  await turn()
  await shows('Ready')
  for (const name of ['cua-connection.json', 'cua-local-control.json'])
    assert.equal(statSync(file(name)).mode & 0o777, 0o600)

  await open('/')
  await until('the chat', () => page.run('Boolean(document.querySelector(".composer"))'))
  await say('look')
  await shows('Notes.')
  await say('type hello into Notes')
  await shows('I typed “hello” into Notes')
  assert.equal(editor.text(), 'hello')

  const job = { id: randomUUID() }
  assert.equal(await post('/api/desktop/shared-computer-control', { ...job, action: 'acquire' }), true)
  await say('look')
  await shows('Another bot on this computer is using its screen')
  assert.equal(await post('/api/desktop/shared-computer-control', { ...job, action: 'release' }), true)

  const { pid: crashed } = record().daemon
  process.kill(crashed, 'SIGKILL')
  const { daemon } = await until('the driver to come back', () => {
    const now = record()
    return now.status === 'ready' && now.daemon.pid !== crashed && now
  })

  const typed = editor.text().length
  await say(`type ${'x'.repeat(1_000)} into Notes`)
  await until('the first letters', () => editor.text().length > typed)
  await page.run('fwb.localControl.disable()')
  await isGone(daemon.pid)
  await shows('Computer control ended')
  assert.ok(editor.text().length < 1_000)

  await page.run('fwb.localControl.enable()')
  const last = record().daemon
  app.kill('SIGTERM')
  await app.ended
  await isGone(last.pid)
  assert.equal(existsSync(dirname(last.socketPath)), false)

  await start()
  await until('the driver of the next launch', () => record().status === 'ready')
})

test('a bot on My Cloud sees the windows here and writes in one, as far as the person lends their screen', async (t) => {
  const { world, start, showTray, editor } = await startBesideEditor(t, { isLent: true })
  const cloud = await world.cloud({ name: 'My Cloud' })
  const tray = await showTray()
  const reads = (row: string) => until(row, async () => (await tray.menu()).includes(row))
  const { signIn } = await start()
  await signIn('ana@example.com')
  await reads('My Cloud can use this computer, but not its apps and screen')

  const owner = await ownerAt(world, cloud)
  const { bots } = Object((await owner.call('GET', '/api/bots?messages=0')).body)
  const write = (text: string) => owner.call('POST', `/api/bots/${bots[0].id}/messages`, { text })
  async function tell(text: string, answer: RegExp): Promise<readonly string[]> {
    const { threadId } = Object((await write(text)).body)
    return until(String(answer), async () => {
      const { messages } = Object((await owner.call('GET', `/api/threads/${threadId}/messages`)).body)
      return messages.at(-1).role === 'bot' && messages.at(-1).text.match(answer)
    })
  }
  // What is lent is told to it anew each time.
  const introductions = () => cloud.asked().filter(({ url }) => url === '/api/shared-computers/connect').length
  await until('the first introduction', () => introductions() > 0)
  const before = introductions()
  await tray.choose('Turn on screen control')
  await reads('My Cloud can use this computer')
  await until('the next introduction', () => introductions() > before)
  const [, pid, window_id] = await tell('use list_windows', /"Notes" \(pid (\d+), window_id (\d+)\)/)
  const asked = { pid: Number(pid), window_id: Number(window_id), text: 'Hello' }
  // On a busy desktop, the first try can take longer than a bot waits.
  await until('the text', async () => {
    await tell(`use type_text ${JSON.stringify(asked)}`, /./)
    return /^(Hello)+$/.test(editor.text())
  })
  await tell('use launch_app {"urls": ["file:///etc/passwd"]}', /urls has a value a lent screen does not accept/)
})
