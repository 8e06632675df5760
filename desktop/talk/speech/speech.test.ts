import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { createSpeech, type HelperEvents, type SpeechWishes } from './speech.ts'

/** A microphone whose helpers do what a test says, the latest last. */
function start() {
  const helpers: { wishes: SpeechWishes; events: HelperEvents; told: string[] }[] = []
  const speech = createSpeech({
    startHelper(wishes, events) {
      const told: string[] = []
      helpers.push({ wishes, events, told })
      return { stop: () => told.push('stop'), finish: () => told.push('finish'), ended: Promise.resolve() }
    },
  })
  const listener = () => {
    const heard: unknown[] = []
    return {
      heard,
      transcript: (line: object) => heard.push(line),
      end: (info: object) => heard.push(info),
      replaced: () => heard.push('replaced'),
    }
  }
  return { speech, helpers, listener, last: () => helpers.at(-1) as (typeof helpers)[0] }
}
const line = (value: object) => JSON.stringify(value)

test('what ended a session is told once, and an error counts before all else', () => {
  const partial = line({ partial: true, text: 'a' })
  const final = line({ partial: false, text: 'a' })
  const error = line({ error: 'mic-failed' })
  const cases: readonly (readonly [readonly string[], number | null, number, string])[] = [
    [[partial, final], 0, 0, 'completed'],
    [[partial, error, final], 0, 1, 'mic-failed'],
    [[final], 1, 1, 'helper-exited'],
    [[partial], 0, 1, 'helper-exited'],
    [['', 'no JSON', '7', 'null'], null, 1, 'helper-exited'],
  ]
  for (const [lines, exit, code, reason] of cases) {
    const { speech, last, listener } = start()
    const me = listener()
    speech.start(me)
    lines.forEach(last().events.line)
    assert.equal(speech.busy(), true)
    last().events.exited(exit)
    last().events.exited(exit)
    assert.equal(speech.busy(), false)
    assert.deepEqual(me.heard.slice(lines.filter((each) => each.startsWith('{')).length), [{ code, reason }])
  }
})

test('whoever asks last has the microphone, and only they can end it', () => {
  const { speech, helpers, last, listener } = start()
  const [first, second] = [listener(), listener()]
  speech.start(first)
  last().events.line(line({ partial: true, text: 'mine' }))
  speech.start(second)
  assert.deepEqual(first.heard, [{ partial: true, text: 'mine' }, 'replaced'])
  assert.deepEqual(helpers[0]?.told, ['stop'])
  // What its helper still had to say reaches nobody.
  helpers[0]?.events.line(line({ partial: false, text: 'late' }))
  helpers[0]?.events.exited(0)
  speech.stop(first)
  speech.finish(first)
  assert.deepEqual([speech.busy(), second.heard, last().told], [true, [], []])
  speech.finish(second)
  assert.equal(speech.busy(), true)
  speech.stop(second)
  last().events.exited(0)
  assert.deepEqual([speech.busy(), second.heard, last().told], [false, [], ['finish', 'stop']])
})

test('a page hears its own dictation, which ends with the page', async () => {
  const { shell, inside, openPage } = createMemoryShell()
  const { speech, last, listener } = start()
  const ends: ((window: AppWindow) => unknown)[] = [
    (window) => window.destroy(),
    (window) => inside(window.page).crash(),
    (window) => window.page.load('https://another.example/'),
  ]
  for (const end of ends) {
    const page = await openPage('https://a.example/')
    const window = shell.windows.holding(page) as AppWindow
    speech.start(window, { endpointMs: 900 })
    last().events.line(line({ partial: true, text: 'dear Ann' }))
    assert.deepEqual(inside(page).received, [['speech:transcript', { partial: true, text: 'dear Ann' }]])
    await end(window)
    assert.deepEqual([speech.busy(), last().told], [false, ['stop']])
  }
  // What became of its window is no concern of the next one.
  const page = await openPage('https://a.example/')
  const window = shell.windows.holding(page) as AppWindow
  speech.start(window)
  speech.start(listener())
  window.destroy()
  assert.equal(speech.busy(), true)
})

test('a helper gets no wish that it couldn’t follow', () => {
  const { speech, last, listener } = start()
  const wishes = (options: unknown) => {
    speech.start(listener(), options)
    return last().wishes
  }
  const endpoints = { 900: 900, 100: 250, 10000: 5000, 1234.6: 1235, 0: 0, '-5': 0 }
  for (const [asked, given] of Object.entries(endpoints))
    assert.equal(wishes({ endpointMs: Number(asked) }).endpointMs, given)
  for (const none of [undefined, null, 'text', { endpointMs: '900', finishOnRelease: 'control' }])
    assert.deepEqual(wishes(none), { endpointMs: 0, finishOnRelease: [] })
  const keys = ['option', 'control', 'option', '--stop-file']
  assert.deepEqual(wishes({ finishOnRelease: keys }).finishOnRelease, ['option', 'control'])
})
