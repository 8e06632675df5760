import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type TestContext, test } from 'node:test'
import { until } from './support/app.ts'
import { inWindow, person } from './support/person.ts'
import { startWorld } from './support/world-app.ts'

const documents: Readonly<Record<string, string>> = {
  '/': `<title>Counts</title><input id="field" style="position: absolute; inset: 0; width: 100%; height: 100%">
    <script>
      count = 0
      setInterval(() => count++, 20)
      addEventListener('mousedown', ({ clientX, clientY }) => { pressed = [clientX, clientY].join() })
      addEventListener('keyup', ({ key }) => { if (key === 'Escape') said = confirm('Sure?') })
    </script>`,
  '/asks': `<script>document.title = [alert('one'), confirm('two'), prompt('three')].join()</script>`,
  '/opens': `<button style="width: 300px; height: 300px" onclick="open('/asks', '', 'popup')">Open</button>`,
  '/hangs': `<title>Hangs</title><script>setTimeout(() => { for (;;); }, 500)</script>`,
}

async function startSite(t: TestContext) {
  const site = createServer((asked, response) => {
    response.setHeader('content-type', 'text/html')
    response.end(`<meta name="cookies" content="${asked.headers.cookie ?? ''}">${documents[asked.url ?? '']}`)
  })
  await once(site.listen(0, '127.0.0.1'), 'listening')
  t.after(() => site.close())
  return `localhost:${(site.address() as AddressInfo).port}`
}

/** The person, by this computer's server: also while there is no window to write in. */
function talkTo({
  record,
}: {
  record: () => { kind: string; message?: { token?: string }; env?: { KIV_PORT: string } }[]
}) {
  // biome-ignore lint/suspicious/noExplicitAny: it is this test's own server.
  async function ask(path: string, body?: object): Promise<any> {
    const all = record()
    const token = all.findLast(({ message }) => message?.token)?.message?.token ?? ''
    const port = all.findLast(({ env }) => env)?.env?.KIV_PORT
    const headers = { 'x-marlzelk-desktop-owner': token, 'content-type': 'application/json' }
    const sent = body && { method: 'POST', body: JSON.stringify(body) }
    return (await fetch(`http://127.0.0.1:${port}${path}`, { headers, ...sent })).json()
  }
  async function tell(text: string): Promise<{ text: string; attachments?: string[] }> {
    // A server that has just begun doesn't know its owner yet.
    const [{ id, threadId }] = await until('the bot', () =>
      ask('/api/bots').then(
        ({ bots }) => bots,
        () => undefined,
      ),
    )
    const { message } = await ask(`/api/bots/${id}/messages`, { text })
    return until(`an answer to "${text}"`, async () => {
      const { messages } = await ask(`/api/threads/${threadId}/messages`)
      return messages.find((row: { id: string }) => row.id === `${message.id}-answer`)
    })
  }
  return {
    tell,
    /** What a script says in the page that the bot's browser shows. */
    async see(expression: string) {
      const { text } = await tell(`protocol Runtime.evaluate ${JSON.stringify({ expression })}`)
      return JSON.parse(text).result.value
    },
  }
}

test('a bot’s browser lives beside the chat: the person sees it, takes it over and signs it in', async (t) => {
  const site = await startSite(t)
  const { start, home } = await startWorld(t)
  const { page } = await start()
  const { tell, see } = talkTo(home)
  const press = (name: string) =>
    until(name, () =>
      page.run(`{
        const found = [...document.querySelectorAll('button')].find((one) => one.textContent === '${name}')
        found?.click()
        Boolean(found)
      }`),
    )
  assert.match((await tell(`browse ${site}`)).text, /^My browser shows/)

  // It lies exactly where the panel has room for it.
  await press('Take over')
  const [x, y, width, height] = (await until('the panel', () =>
    page.run(`{
      const { x, y, width, height } = document.querySelector('.screen')?.getBoundingClientRect() ?? {}
      x && [x, y, width, height]
    }`),
  )) as [number, number, number, number]
  await until(
    'its size',
    async () => (await see('[innerWidth, innerHeight].join()')) === `${width},${Math.round(height)}`,
  )
  const at = [x + 30, y + 40].map(Math.round).map(String)
  await inWindow('Marlzelk', 'mousemove', '--window', '%1', ...at, 'click', '1')
  await until('the click', async () => (await see('globalThis.pressed')) === '30,40')
  await person('type', 'mine')
  await until('the keys', async () => (await see('field.value')) === 'mine')

  // What opens later than a click takes the page's place, and the person goes on there. No key reaches the conversation.
  await see(`setTimeout(() => open('/#later'), 1_200)`)
  const isThere = `location.hash === '#later' && (field.focus(), true)`
  await until('the next page', async () => (await see(isThere)) && !(await page.run('document.hasFocus()')))
  await person('type', 'more')
  await until('the keys there', async () => (await see('field.value')) === 'more')
  assert.match((await tell('click 30 40')).text, /^You have the browser now/)
  await person('key', 'Escape')
  await until('the question', () => page.run(`document.activeElement.textContent === 'OK'`))
  await person('key', 'Return')
  await until('the answer', () => page.run(`!document.querySelector('.asks')`))
  assert.equal(await see('said'), true)
  await press('Hand back')
  await until('the bot to go on', async () => /^I clicked/.test((await tell('click 30 40')).text))
  const heard = home.record().flatMap(({ message }) => (message?.op ? [[message.op, message.held]] : []))
  assert.deepEqual(
    [heard.at(0), heard.at(1), heard.at(-1)],
    [
      ['hold', true],
      ['input', undefined],
      ['hold', false],
    ],
  )

  // What the person is signed in with comes over, and is told to nobody.
  const { bots } = (await page.run(`fetch('/api/bots').then((answer) => answer.json())`)) as { bots: { id: string }[] }
  const wish = { botId: bots[0]?.id, site: `http://${site}`, source: 'made-up', profile: 'Home' }
  const brought = (await page.run(`fwb.browserCookies.import(${JSON.stringify(wish)})`)) as object
  assert.deepEqual(brought, { ok: true, site: 'localhost', imported: 1, sessionOnly: 1, skipped: {} })
  const cookies = `document.querySelector('meta')?.content`
  await until('the sign-in', async () => (await see(cookies)) === 'signed-in=made-up-secret')
  const told = [home.log(), ...home.record().map((line) => JSON.stringify(line))]
  assert.deepEqual(
    told.filter((line) => line.includes('made-up-secret')),
    [],
  )

  // Hidden, also on the next page, and in a window that is put away, it goes on.
  await press('Hide')
  await page.run(`globalThis.isLeft = true; setTimeout(() => location.reload())`)
  const wayBack = `[...document.querySelectorAll('main button')].some((one) => one.innerText === 'Browser')`
  await until('the way back to it', () => page.run(`!globalThis.isLeft && ${wayBack}`).catch(() => false))
  assert.equal(await page.run(`document.querySelector('.beside')`), null)
  for (const away of [() => inWindow('Marlzelk', 'windowminimize', '%1'), () => {}]) {
    const before = await see('count')
    await until('it to go on', async () => (await see('count')) > before + 10)
    assert.equal((await tell('look')).attachments?.length, 1)
    await away()
  }
})

test('a page there reaches neither the app nor other pages, and what it asks waits for the bot', async (t) => {
  const site = await startSite(t)
  const { start, home } = await startWorld(t)
  const { page, app } = await start()
  const { tell, see } = talkTo(home)
  await tell(`browse ${site}/opens`)
  for (const what of ['protocol Target.getTargets', 'protocol Browser.close', 'browse chrome://settings'])
    assert.match((await tell(what)).text, /wasn't found/, what)

  await tell('click 100 100')
  await until('the first question', async () => /^That.*dialog is open/.test((await tell('look')).text))
  for (const answer of ['answer yes', 'answer no', 'answer yes me']) await tell(answer)
  await until('all answers', async () => (await see('document.title')) === ',false,me')
  // The question of a page that is left goes with it.
  await tell(`browse ${site}/asks`)
  await tell(`browse ${site}`)
  assert.equal(await see('document.title'), 'Counts')

  const own = await page.run('location.port')
  await tell(`browse localhost:${own}`)
  assert.doesNotMatch(await see('document.body.innerText'), /team is at home/)

  // The next server has none of its browsers, and gets no answer that the last one waited for.
  await tell(`browse ${site}/hangs`)
  const { pid } = home.record().findLast(({ kind }) => kind === 'environment')
  process.kill(pid, 'SIGKILL')
  await until('the next server', () => home.record().findLast(({ kind }) => kind === 'environment').pid !== pid)
  assert.match((await tell('look')).text, /No browser is open/)
  await tell(`browse ${site}`)
  assert.equal(await see('document.title'), 'Counts')
  app.kill('SIGTERM')
  assert.equal(await app.ended, 0)
})

test('after a hidden start, a bot browses before there is any window', async (t) => {
  const site = await startSite(t)
  const { launch, home } = await startWorld(t)
  launch(['--kiv-hidden'])
  await until('the server', () => home.log().includes('server ready'))
  const { tell, see } = talkTo(home)
  await tell(`browse ${site}`)
  const before = await see('count')
  await until('it to go on', async () => (await see('count')) > before + 10)
  assert.equal((await tell('look')).attachments?.length, 1)
})
