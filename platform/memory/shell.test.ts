import { deepEqual, equal, rejects } from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMemoryShell } from './shell.ts'
import { nextTurn, until } from './turns.ts'

test('a link opened outside arrives in the manner of each system', () => {
  for (const [system, expected] of [
    ['macos', ['link app://open']],
    ['linux', ['start app://open']],
  ] as const) {
    const { shell, system: outside } = createMemoryShell({ system })
    const heard: string[] = []
    shell.life.on('link', ({ url }) => heard.push(`link ${url}`))
    shell.life.on('second-start', ([, url]) => heard.push(`start ${url}`))
    outside.openLink('app://open')
    deepEqual(heard, expected)
  }
})

test('a held address keeps its page loading until it is let go', async () => {
  const { shell, web, openPage } = createMemoryShell()
  const page = await openPage('https://one.example/')
  const letGo = web.hold('https://two.example/')
  const load = page.load('https://two.example/')
  await until('the request', () => web.requests.some(({ url }) => url === 'https://two.example/'))
  await nextTurn()
  deepEqual([page.url(), page.loading()], ['https://one.example/', true])
  letGo()
  await load
  equal(page.url(), 'https://two.example/')
  equal(shell.windows.all().length, 1)
})

test('a fetch keeps the cookies it is given, follows or refuses redirects, and can be given up', async () => {
  const { shell, web } = createMemoryShell()
  const profile = shell.profiles.get()
  web.redirect('https://a.example/in', '/session')
  web.reply('https://a.example/session', ({ headers }) =>
    Response.json({ cookie: headers.get('cookie') }, { headers: { 'set-cookie': 'id=7; Path=/; HttpOnly' } }),
  )
  deepEqual(await (await profile.fetch('https://a.example/in')).json(), { cookie: null })
  deepEqual(await (await profile.fetch('https://a.example/in')).json(), { cookie: 'id=7' })
  await rejects(profile.fetch('https://a.example/in', { redirect: 'error' }), TypeError)
  web.hold('https://a.example/slow')
  await rejects(profile.fetch('https://a.example/slow', { signal: AbortSignal.timeout(1) }), { name: 'TimeoutError' })
})

test('a download proposed to the person lands where they say', async () => {
  const { shell, web, person, inside, openPage } = createMemoryShell()
  const folder = shell.life.folder('downloads')
  web.reply('https://a.example/report', () => new Response('text', { headers: { 'content-type': 'text/plain' } }))
  const ended = new Promise((done) => {
    shell.profiles.get().onDownload((download) => {
      download.proposeTo(join(folder, download.name))
      done(download.ended)
    })
  })
  const page = await openPage('https://a.example/')
  void inside(page).download('https://a.example/report')
  await person.pick('mine.txt')
  deepEqual(await ended, { state: 'completed', path: join(folder, 'mine.txt') })
  equal(await readFile(join(folder, 'mine.txt'), 'utf8'), 'text')
})

test('a child hears nothing before it listens', async () => {
  const { shell, seen } = createMemoryShell()
  const child = shell.startChild('server.ts', { name: 'server', env: {} })
  child.on('spawn', () => child.post('early'))
  await until('the start', () => child.pid)
  await nextTurn()
  child.post('late')
  const [program] = seen.children
  deepEqual([program?.lost, program?.heard], [['early'], ['late']])
})

test('the person can’t press what isn’t there', async () => {
  const { shell, person } = createMemoryShell()
  void shell.desk.ask({ kind: 'info', message: 'Done.', buttons: ['OK'] })
  await rejects(person.answer('Cancel'), /no button "Cancel" under "Done.", only: OK/)
  await rejects(person.choose('Copy'), /waited in vain for a menu row "Copy"/)
})
