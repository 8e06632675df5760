import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { plugInPhone } from '../server/phone/phone.ts'
import { until } from './support/app.ts'
import { inWindow, person } from './support/person.ts'
import { startWorld } from './support/world-app.ts'

/** In the place of a virtual machine's page: it shows what it was asked for, and the keys that came. */
async function startMachine(t: TestContext, name: string) {
  const asked: string[] = []
  const site = createServer(({ url = '' }, response) => {
    asked.push(url)
    response.setHeader('content-type', 'text/html')
    response.end(`<link rel="icon" href="data:,"><body>${name}<script>
      keys = ''
      addEventListener('keydown', ({ key }) => { keys += key })
    </script>`)
  })
  await once(site.listen(0, '127.0.0.1'), 'listening')
  t.after(() => site.close())
  return { asked, host: `127.0.0.1:${(site.address() as AddressInfo).port}` }
}

/** The panel beside the chat. */
function panelOf(page: { run(script: string): Promise<unknown> }) {
  const press = (name: string, at = 0) =>
    until(name, () =>
      page.run(`{
        const found = [...document.querySelectorAll('button')].filter((one) => one.textContent === '${name}')[${at}]
        found?.click()
        Boolean(found)
      }`),
    )
  return {
    press,
    says: (text: string) => until(text, () => page.run(`document.body.innerText.includes('${text}')`)),
    write: (label: string, text: string) =>
      until(label, () =>
        page.run(`{
          const field = document.querySelector('[aria-label="${label}"]')
          if (field) field.value = '${text}'
          field?.form.requestSubmit()
          Boolean(field)
        }`),
      ),
    middleOf: (selector: string) =>
      until(selector, () =>
        page.run(`{
          const { x, y, width, height } = document.querySelector('${selector}')?.getBoundingClientRect() ?? {}
          width > 50 && [x + width / 2, y + height / 2].map(Math.round).map(String)
        }`),
      ) as Promise<string[]>,
  }
}

test('two virtual machines stand beside the chat, one of them takes the keys, and both go with the page', async (t) => {
  const { start, home } = await startWorld(t)
  const { page, pages } = await start()
  const machines = await Promise.all([startMachine(t, 'First machine'), startMachine(t, 'Second machine')])
  const { press, write, says, middleOf } = panelOf(page)
  await press('Desktops')
  for (const { host } of machines) {
    await write('The address of a desktop', `http://${host}/#password=made-up-secret`)
    await says(host)
  }
  const [first, second] = [await pages.showing('First machine'), await pages.showing('Second machine')]
  for (const place of [0, 1]) {
    await until('watching', () => page.run(`document.querySelectorAll('.desktops .deeds').length === 2`))
    await press('Take over', place && 0)
    await until('the keys', () =>
      page.run(`/^You type here/m.test(document.querySelectorAll('.desktops > section')[${place}].innerText)`),
    )
  }
  assert.deepEqual(
    machines.map(({ asked }) => asked),
    [
      ['/?view_only=true', '/?view_only=false', '/?view_only=true'],
      ['/?view_only=true', '/?view_only=false'],
    ],
  )
  const at = await middleOf('.desktops > section:last-child .screen')
  await inWindow('Marlzelk', 'mousemove', '--window', '%1', ...at, 'click', '1')
  await until('the keyboard', () => second.run('document.hasFocus()'))
  await person('type', 'mine')
  await until('the keys', async () => (await second.run('keys')) === 'mine')
  assert.equal(await first.run('keys'), '')

  await page.run('void setTimeout(() => location.reload())')
  await until('both to go', async () => !(await pages.targets()).some(({ url }) => url.includes('view_only')))
  assert.ok(!`${home.log()}${JSON.stringify(home.record())}`.includes('made-up-secret'))
})

test('a hosted desktop has a window and every key of its own, and lets go of what the person held as they leave', async (t) => {
  const { start, hosted, opened } = await startWorld(t)
  const { page, pages } = await start()
  const { press, write } = panelOf(page)
  await press('Desktops')
  await write('The address of a desktop', `${hosted.origin}/desktop?token=made-up`)
  const desktop = await pages.showing('A hosted computer')
  assert.equal(await desktop.run('location.href'), `${hosted.origin}/desktop`)
  const { host } = new URL(hosted.origin)
  const heardLast = (keys: string) =>
    desktop.run(`document.querySelector('[role=status]').innerText.endsWith('${keys}')`)

  const front = (title: string) =>
    until(title, async () => (await person('getactivewindow', 'getwindowname').catch(() => '')) === title)
  await front(host)
  // The keyboard may come a moment after the window.
  await until('Control', async () => {
    for (const does of ['keyup', 'keydown']) await person(does, 'Control_L')
    return heardLast('Control pressed')
  })
  await inWindow('Marlzelk', 'windowactivate', '%1')
  await until('Control to be let go', () => heardLast('Control let go'))
  await person('keyup', 'Control_L')
  await inWindow(host, 'windowactivate', '%1')
  await front(host)

  const fills = () =>
    desktop.run('Boolean(document.fullscreenElement) && innerWidth === screen.width && document.hasFocus()')
  async function fill() {
    const at = await panelOf(desktop).middleOf('button')
    await inWindow(host, 'mousemove', '--window', '%1', ...at, 'click', '1')
    await until('the whole screen', fills, 10_000)
  }
  // The engine gives the page all keys a moment after that. An Escape from before still ends it.
  await until('Escape', async () => {
    if (!(await fills())) return void (await fill().catch(() => {}))
    await person('key', 'Escape', 'b')
    return (await heardLast('Escape pressed, Escape let go, b pressed, b let go')) && fills()
  })

  await desktop.run(`document.querySelector('a').click()`)
  await until('the browser', () => opened().includes('https://help.example/'))
  assert.equal(await desktop.run('location.href'), `${hosted.origin}/desktop`)
})

test('the phone on the cable shows its screen, and takes taps and texts there', async (t) => {
  const { start, home } = await startWorld(t)
  const phone = plugInPhone(join(home.folder, 'phone'))
  process.env.KIV_ADB_PATH = phone.bridge
  const { page } = await start()
  const { press, write, says, middleOf } = panelOf(page)
  await press('Desktops')
  await press('Phone')
  const at = await middleOf('.phone img')
  await inWindow('Marlzelk', 'mousemove', '--window', '%1', ...at, 'click', '1')
  await until('the tap', () => phone.state().taps.length)
  const [[x, y] = [0, 0]] = phone.state().taps
  assert.ok(Math.abs(x - 540) < 10 && Math.abs(y - 1200) < 10, `${x} ${y}`)
  await write('Write on the phone', 'hello world')
  await until('the text', () => phone.state().text === 'hello world')
  phone.change({ plugged: false })
  await says('That Android device is no longer connected')
})
