import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from './support/app.ts'
import { person } from './support/person.ts'
import { startWorld } from './support/world-app.ts'

const inFront = (...asked: string[]) => person('getactivewindow', ...asked)
const isNotePadInFront = async () => {
  try {
    return (await inFront('getwindowname')) === 'Note pad'
  } catch {
    return false // Another window comes or goes at this moment.
  }
}

test('a launcher starts the app with its own window in front, as it was left, whichever workspace is open', async (t) => {
  const { home, start, launch, opened, hosted } = await startWorld(t)
  mkdirSync(join(home.folder, 'Desktop'))
  const { app, page, pages } = await start()
  const firstApp = 'fetch("/api/local-apps").then((answer) => answer.json()).then(({ apps }) => apps[0].id)'
  const id = await page.run(firstApp)
  const wish = { id, name: 'My: Notes/2', desktopShortcut: true }
  const installed = (await page.run(`fwb.appInstall.install(${JSON.stringify(wish)})`)) as { app: { path: string } }
  const entry = readFileSync(installed.app.path, 'utf8')
  assert.equal(readFileSync(join(home.folder, 'Desktop/My Notes 2.desktop'), 'utf8'), entry)

  await page.run(`fwb.localApps.openWindow('${id}')`)
  const notes = await pages.at('http://127.0.0.1:8799/local-app')
  await until('the app’s window', isNotePadInFront)
  // By this, panels show it under its own launcher.
  const windowClass = /^StartupWMClass=(.*)$/m.exec(entry)?.[1]
  assert.equal(await person('search', '--class', `^${windowClass}$`), await inFront())
  await inFront('windowsize', '700', '500')
  const sizes = join(home.folder, 'Marlzelk/app-windows.json')
  await until('its new size', () => existsSync(sizes) && readFileSync(sizes, 'utf8').includes('700'))

  await notes.run(`{ const page = document.querySelector('textarea'); page.value = 'milk'
    page.dispatchEvent(new Event('input')) }`)

  const before = await notes.run('location.href')
  for (const address of ['file:///etc/passwd', '/settings', `${hosted.origin}/a`])
    await notes.run(`location.assign('${address}')`).catch(() => {})
  await notes.run(`open('file:///etc/passwd'), open('${hosted.origin}/b'), true`)
  await until('the browser', () => opened().length >= 2)
  assert.deepEqual(opened().sort(), [`${hosted.origin}/a`, `${hosted.origin}/b`])
  assert.equal(await notes.run('location.href'), before)
  const bot = await page.run('fetch("/api/bots").then((answer) => answer.json()).then(({ bots }) => bots[0].id)')
  await page.run('document.querySelector("[data-to^=\'/settings\']")?.click()')
  assert.equal(await notes.run(`fwb.localApps.openChat('marlzelk://bot/${bot}')`), true)
  await until('the chat', async () => String(await page.run('location.pathname')).includes(String(bot)))

  app.kill('SIGTERM')
  await app.ended
  const link = /"(marlzelk:[^"]*)"$/m.exec(entry)?.[1] ?? ''
  launch([link])
  await pages.showing('Your team is at home')
  await until('the app’s window in front', isNotePadInFront)
  assert.match(await inFront('getwindowgeometry'), /700x500/)
  await launch([link]).ended
  assert.equal((await pages.targets()).filter(({ url }) => url.includes('/local-app')).length, 1)

  // Only one workspace is open at a time, and another one's page knows none of the first one's apps.
  await person('key', 'alt+F4')
  await (await pages.showing('Your team is at home')).run(`fwb.workspaces.local.create('Work')`)
  const work = await pages.showing('Work\n\nYour team')
  assert.deepEqual(await work.run('fwb.appInstall.cleanup([])'), [])
  const idThere = await work.run(firstApp)
  await work.run(`fwb.appInstall.install(${JSON.stringify({ id: idThere, name: 'Work notes' })})`)
  // Whoever goes from one to the other and back means the last one.
  for (const one of [id, idThere, id]) await launch([`marlzelk://app/${one}?window=1`]).ended
  const kept = await pages.at(`http://127.0.0.1:8799/local-app?id=${id}`)
  await until('what was written', () => kept.run(`document.querySelector('textarea')?.value === 'milk'`))
  // Its server may still be on its way.
  const firstHere = async () => (await pages.showing('Your team is at home')).run(firstApp).catch(() => undefined)
  await until('its workspace', async () => (await firstHere()) === id)

  // What is written in its window while another workspace is open is kept once its own is back.
  await launch([`marlzelk://app/${idThere}?window=1`]).ended
  await until('the other workspace', async () => (await firstHere()) === idThere)
  await kept.run(`{ const page = document.querySelector('textarea'); page.value = 'milk, eggs'
    globalThis.told = []
    new MutationObserver(() => told.push(document.body.innerText)).observe(document.body, { childList: true, subtree: true })
    document.hasFocus = () => true
    performance.clearResourceTimings()
    page.dispatchEvent(new Event('input')) }`)
  await until('more than one try', () => kept.run(`performance.getEntriesByType('resource').length > 2`))
  const [first, ...others] = (await kept.run('delete document.hasFocus && told')) as string[]
  assert.match(String(first), /Not saved/)
  assert.deepEqual(others, [], 'whoever hears the page would hear it each time')
  await launch([`marlzelk://app/${id}?window=1`]).ended
  const saved = `fetch('/api/local-apps/${id}').then((answer) => answer.json()).then(({ text }) => text)`
  await until('what was written', async () => (await kept.run(saved).catch(() => undefined)) === 'milk, eggs')
})
