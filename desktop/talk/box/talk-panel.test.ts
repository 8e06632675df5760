import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import type { AppWindow, Display } from '../../../platform/windows.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createNativeText } from '../../ground/words/native-text.ts'
import { createTalkPanel, talkPanelBounds } from './talk-panel.ts'

const display = (id: string, x: number): Display => {
  const box = { x, y: 0, width: 1440, height: 900 }
  return { id, box, workArea: { ...box, y: 25, height: 875 }, scale: 1 }
}

function start() {
  const { shell, inside, person } = createMemoryShell({ displays: [display('1', 0), display('2', 1440)] })
  const clock = createMadeUpClock()
  const words = createNativeText({ saved: 'en' })
  const clicks: string[] = []
  const boxes: AppWindow[] = []
  const panel = createTalkPanel({
    windows: shell.windows,
    setAside: (window) => boxes.push(window),
    icon: shell.pictures.fromPixels(new Uint8Array(4), { width: 1, height: 1 }),
    onOpen: () => clicks.push('open'),
    onDismiss: () => clicks.push('dismiss'),
    theme: 'light',
    t: words.t,
    clock,
  })
  return {
    ...{ panel, clock, words, clicks, boxes, person },
    /** The box's page, which finds itself 96 high, and what it was last told to draw. */
    async opened() {
      const window = boxes.at(-1) as AppWindow
      const page = inside(window.page)
      page.answerScripts(() => 96)
      await until('the page', () => !window.page.loading())
      await clock.pass(0)
      const drawn = () => {
        const script = page.scripts.findLast((each) => each.startsWith('draw(')) ?? ''
        return JSON.parse(script.slice('draw('.length, -1))
      }
      return { window, page, drawn }
    },
  }
}

test('the box stands in the middle above the lower edge of what is free', () => {
  assert.deepEqual(talkPanelBounds({ x: 1440, y: 0, width: 1920, height: 1050 }, 500), {
    ...{ x: 2200, y: 786, width: 400, height: 240 },
  })
  assert.equal(talkPanelBounds({ x: 0, y: 0, width: 800, height: 600 }, 10).height, 56)
})

test('it comes where the pointer is, stays there without the keyboard, and goes softly', async () => {
  const { panel, clock, boxes, person, opened } = start()
  person.point({ x: 2000, y: 500 })
  panel.render({ state: 'listening', text: '' })
  person.point({ x: 10, y: 10 })
  panel.render({ state: 'thinking', text: 'hi' })
  const { window, page, drawn } = await opened()
  assert.deepEqual(window.box(), { x: 1960, y: 780, width: 400, height: 96 })
  assert.deepEqual([window.state().visible, window.state().focused], [true, false])
  assert.deepEqual(page.scripts.filter((script) => script.startsWith('draw(')).length, 1)
  panel.render({ state: 'reply', text: '**Hi** there' })
  assert.deepEqual([drawn().label, drawn().text], ['Zelk', 'Hi there'])

  assert.equal(await panel.hovered(), false)
  person.point({ x: 2000, y: 780 })
  assert.equal(await panel.hovered(), true)
  panel.close()
  assert.equal(await panel.hovered(), false)
  await clock.pass(179)
  assert.equal(window.alive(), true)
  await clock.pass(1)
  assert.equal(window.alive(), false)
  panel.render({ state: 'listening', text: '' })
  panel.close()
  assert.deepEqual([boxes.length, boxes[1]?.alive()], [2, false])
})

test('its words follow the person’s language and look, and what was said doesn’t', async () => {
  const { panel, words, opened } = start()
  panel.render({ state: 'listening', text: '' })
  const { drawn } = await opened()
  const english = { label: 'Listening…', text: 'Let go to send', dismiss: 'Dismiss' }
  assert.deepEqual(drawn(), { state: 'listening', ...english, theme: 'light' })
  words.set('pt-BR')
  panel.relabel()
  panel.setTheme('dark')
  assert.deepEqual([drawn().label, drawn().dismiss, drawn().theme], ['Ouvindo…', 'Fechar', 'dark'])
  panel.render({ state: 'error', notice: 'native.talk.dictationOff' })
  assert.deepEqual([drawn().label, drawn().text], ['', words.t('native.talk.dictationOff')])
  panel.render({ state: 'reply', text: 'Let go to send' })
  assert.deepEqual([drawn().label, drawn().text], ['Zelk', 'Let go to send'])
})

test('its page can only open and dismiss, and one that ends makes way for the next', async () => {
  const { panel, clicks, boxes, opened } = start()
  panel.render({ state: 'thinking', text: 'hi' })
  const { page, window } = await opened()
  const address = window.page.url()
  await page.follow('https://a.example/')
  assert.equal(await page.open('https://a.example/'), undefined)
  assert.equal(window.page.url(), address)
  for (const channel of ['talk-panel:open', 'talk-panel:other', 'talk-panel:dismiss']) page.tell(channel)
  assert.deepEqual(clicks.splice(0), ['open', 'dismiss'])
  panel.close()
  page.tell('talk-panel:open')
  assert.deepEqual(clicks, [])

  panel.render({ state: 'thinking', text: 'hi' })
  const next = await opened()
  next.page.crash()
  panel.render({ state: 'reply', text: 'Hello' })
  const last = await opened()
  assert.deepEqual([boxes.length, last.drawn().text, last.window.state().visible], [3, 'Hello', true])
})

test('words that come faster than the computer can draw them show all the same', async () => {
  const { panel, clock, opened } = start()
  panel.render({ state: 'listening', text: '' })
  const { window, page } = await opened()
  const answers: ((height: number) => void)[] = []
  page.answerScripts(() => new Promise((done) => answers.push(done)))
  for (const text of ['a', 'a b', 'a b c']) panel.render({ state: 'listening', text })
  answers[1]?.(120)
  await clock.pass(0)
  answers[0]?.(60)
  await clock.pass(0)
  assert.equal(window.box().height, 120)
})
