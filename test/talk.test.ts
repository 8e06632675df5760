import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { allProcesses, commandOf } from '../platform/linux/processes.ts'
import { openTalker } from '../server/talk/talker.ts'
import { until } from './support/app.ts'
import { startWorld } from './support/world-app.ts'

test('a held key has the person’s bot hear and answer them, in one chat for good', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'talker-'))
  const talker = openTalker(folder)
  const temp = mkdtempSync(join(tmpdir(), 'speech-'))
  const world = await startWorld(t, { env: { ...talker.env, TMPDIR: temp } })
  const posted = (what: string) =>
    world.home.record().filter(({ method, url }) => method === 'POST' && url?.endsWith(`/${what}`)).length
  const helpers = () => allProcesses().filter((pid) => commandOf(pid).includes(`${folder}\0-n`))
  const sessions = () => readdirSync(temp).filter((name) => name.startsWith('marlzelk-speech-'))

  async function ready() {
    const { app, page, pages } = await world.start()
    await until('the key', () => page.run('fwb.talkShortcut.state().then(({ available }) => available)'))
    return { app, page, pages }
  }
  /** Answers the box, once the bot has said the words back. */
  async function ask(pages: Awaited<ReturnType<typeof ready>>['pages'], words: string) {
    talker.press()
    const box = await pages.showing('Let go to send')
    const shows = (id: string, text: string) =>
      until(`"${text}"`, () => box.run(`document.querySelector('#${id}')?.textContent === '${text}'`))
    talker.say(words)
    await shows('text', words)
    talker.letGo()
    await shows('label', 'Zelk')
    await shows('text', words)
    return box
  }

  const first = await ready()
  const box = await ask(first.pages, 'what is next')
  assert.deepEqual([posted('tasks'), posted('messages'), sessions()], [1, 1, []])
  await box.run(`document.querySelector('main').click()`).catch(() => {})
  const opened = `[...document.querySelectorAll('h2')].some((heading) => heading.innerText.startsWith('Quick asks'))`
  await until('the chat in the window', () => first.page.run(opened))
  const listens = async () => {
    talker.press()
    await until('a helper that listens', () => helpers().length === 1 && sessions().length === 1)
  }
  const isOver = () => until('its end', () => helpers().length === 0 && sessions().length === 0)
  await listens()
  first.app.kill('SIGTERM')
  await first.app.ended
  await isOver()

  const second = await ready()
  await ask(second.pages, 'and then')
  assert.deepEqual([posted('tasks'), posted('messages')], [1, 2])
  await listens()
  second.app.kill('SIGKILL')
  await isOver()
})

test('where the system has no recogniser, pages hear so at once, and no key is offered', async (t) => {
  const { start } = await startWorld(t)
  const { page } = await start()
  const end = await page.run(`new Promise((done) => {
    fwb.onSpeechEnd(done)
    fwb.speechStart({ endpointMs: 900 })
  })`)
  assert.deepEqual(end, { code: 2, reason: 'unsupported-platform' })
  const { available, taken } = (await page.run('fwb.talkShortcut.set({ enabled: true })')) as Record<string, boolean>
  assert.deepEqual([available, taken], [false, false])
})
