import assert from 'node:assert/strict'
import { test } from 'node:test'
import { typeOneCharacterAtATime, typesInOneBurst, typingUnits, withoutLeakedToolTags } from './paced-typing.ts'

const window = { pid: 4242, window_id: 7 }
const foreground = { ...window, delivery_mode: 'foreground' }

/** A driver with an editor, behind the person's chat window. `steal` takes the front after so many letters. */
function desk({ steal, fails }: { steal?: number; fails?: number } = {}) {
  const calls: [string, Record<string, unknown>][] = []
  let front = 1
  let typed = ''
  const hex = (handle: number) => `0x${handle.toString(16)}`
  const answer = (text: string, structuredContent: object = {}) => ({
    content: [{ type: 'text', text }],
    structuredContent,
  })
  async function call(name: string, asked: Readonly<Record<string, unknown>>) {
    calls.push([name, asked])
    if (name === 'list_windows')
      return answer('', {
        windows: [
          { window_id: 1, pid: 11 },
          { window_id: 9, pid: 99 },
        ],
      })
    if (name === 'bring_to_front') {
      const previous = front
      front = Number(asked.window_id ?? 7)
      return answer('', { previous_fg_hwnd: hex(previous), target_hwnd: hex(front) })
    }
    if (typed.length === fails) throw new Error('Computer control is disconnected')
    typed += asked.text
    if (typed.length === steal) front = 9
    return answer('typed', { letters: typed.length })
  }
  return { call, calls, typed: () => typed, front: () => front }
}
const textsOf = ({ content = [] }: { content?: readonly unknown[] }) => content.map((part) => Object(part).text)

test('only an old driver on Windows that types in the foreground needs the letters one by one', () => {
  const bursts = (asked: object, version: unknown = '0.34.9', platform = 'win32', name = 'type_text') =>
    typesInOneBurst(platform, version, name, { text: 'x', ...asked })
  assert.ok(
    bursts(foreground) && bursts({ ...window, delivery_mode: 'Foreground' }, '0.28.2') && bursts({ scope: 'desktop' }),
  )
  for (const version of ['0.35.0', '1.0.0', 'nightly', null]) assert.ok(!bursts(foreground, version))
  assert.ok(!bursts(foreground, '0.28.2', 'linux') && !bursts(foreground, '0.28.2', 'win32', 'press_key'))
  const others = [
    window,
    { pid: 1, scope: 'desktop' },
    { pid: 1, delivery_mode: 'foreground', element_token: 'e' },
    { ...foreground, pid: '4242' },
    { ...foreground, text: 7 },
  ]
  for (const asked of others) assert.ok(!bursts(asked), JSON.stringify(asked))
})

test('a text is cut into what the driver types, without the tags that a model left at its end', () => {
  assert.deepEqual(typingUnits('a\r\nb\rc\nd🙂e\u0301'), ['a', '\r\n', 'b', '\r', 'c', '\n', 'd', '🙂', 'e', '\u0301'])
  const tag = (name: string) => `</${name}>`
  const cut: [string, string][] = [
    [`End.\n${tag('text')}\n${tag('Invoke')}`, 'End.'],
    [`Hello <b>world</b>${tag('text')}`, 'Hello <b>world</b>'],
  ]
  for (const [text, rest] of cut) assert.equal(withoutLeakedToolTags(text), rest)
  for (const text of [
    `<text>foo${tag('text')}`,
    `<parameter name="x">y${tag('parameter')}`,
    'Hello </div>',
    'a ',
    '',
    '   ',
  ])
    assert.equal(withoutLeakedToolTags(text), text)
})

test('every letter goes into the window that was meant, which then gives the front back', async () => {
  const { call, calls, typed, front } = desk()
  const first = { ...foreground, element_token: 'e', session: 's' }
  const answer = await typeOneCharacterAtATime(call, { ...first, text: 'a\r\nb' })
  assert.deepEqual(
    [typed(), front(), answer.structuredContent, answer.isError],
    ['a\r\nb', 1, { letters: 4 }, undefined],
  )
  assert.deepEqual(textsOf(answer), [
    '✅ Typed 3 char(s) on pid 4242 via SendInput (delivery_mode:foreground), one character at a time.',
  ])
  const letters = calls.filter(([name]) => name === 'type_text').map(([, asked]) => asked)
  const later = { ...foreground, session: 's' }
  assert.deepEqual(letters, [
    { ...first, text: 'a' },
    { ...later, text: '\r\n' },
    { ...later, text: 'b' },
  ])

  const onDesktop = desk()
  await typeOneCharacterAtATime(onDesktop.call, { scope: 'desktop', text: 'ab' })
  assert.deepEqual(onDesktop.calls, [
    ['type_text', { scope: 'desktop', text: 'a' }],
    ['type_text', { scope: 'desktop', text: 'b' }],
  ])
})

test('typing stops where another window takes the front or a letter fails, and the bot reads how far it came', async () => {
  const stolen = desk({ steal: 3 })
  const lost = await typeOneCharacterAtATime(stolen.call, { ...foreground, text: 'abcde' })
  assert.deepEqual([stolen.typed(), lost.isError, stolen.front()], ['abc', true, 9])
  assert.match(textsOf(lost)[0], /^Only the first 3 of 5 characters were typed; .* no longer in front/)

  const broken = await typeOneCharacterAtATime(desk({ fails: 2 }).call, { ...foreground, text: 'abcde' })
  assert.match(textsOf(broken)[0], /^Only the first 2 of 5 .* The failure:$/)
  assert.equal(textsOf(broken)[1], 'Computer control is disconnected')
  const atOnce = await typeOneCharacterAtATime(desk({ fails: 0 }).call, { ...foreground, text: 'abc' })
  assert.deepEqual(textsOf(atOnce), ['Computer control is disconnected'])

  const long = desk()
  assert.match(
    textsOf(await typeOneCharacterAtATime(long.call, { ...foreground, text: 'x'.repeat(301) }))[0],
    /this text has 301\./,
  )
  assert.deepEqual(long.calls, [])
})
