import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createSpeechTranscript, type SpeechLine } from './speech-transcript.ts'

const partial = (text: string) => ({ text, partial: true })
const over = (text: string, speechStart?: number) => ({ text, partial: true, utteranceFinal: true, speechStart })
const end = (text: string) => ({ text, partial: false })

const sessions: Record<string, readonly (readonly [SpeechLine, string])[]> = {
  'begins anew after each pause': [
    [partial('call Ann'), 'call Ann'],
    [partial('call'), 'call'],
    [over('Call Anna', 0), 'Call Anna'],
    [partial('and Bo'), 'Call Anna and Bo'],
    [partial('and Bob'), 'Call Anna and Bob'],
    [over('and Bob.', 5), 'Call Anna and Bob.'],
    [partial('  \n'), 'Call Anna and Bob.'],
    [end('Today'), 'Call Anna and Bob. Today'],
    [end(''), 'Call Anna and Bob. Today'],
  ],
  'says everything again': [
    [over('One two.', 0), 'One two.'],
    [partial('One two. Three'), 'One two. Three'],
    [over('One two. Three.', 0), 'One two. Three.'],
    [end('One two. Three. Four.'), 'One two. Three. Four.'],
  ],
  'corrects and repeats what is over': [
    [over('Buy milk', 0), 'Buy milk'],
    [over('Buy milk.', 0), 'Buy milk.'],
    [over('Buy milk.', 0), 'Buy milk.'],
    [over('Buy milk.', 4), 'Buy milk. Buy milk.'],
    [partial('Buy milk. And'), 'Buy milk. Buy milk. And'],
  ],
  'two that began at the same time': [
    [over('Yes', 0), 'Yes'],
    [over('Later', 0), 'Yes Later'],
  ],
  'a word that begins like another': [
    [over('No'), 'No'],
    [over('not that one'), 'No not that one'],
    [end('Not now'), 'No not that one Not now'],
  ],
  'a short word within a longer one': [
    [over('I don', 0), 'I don'],
    [over('I don’t', 3), 'I don I don’t'],
  ],
  'a language without blanks': [
    [over('明日は', 0), '明日は'],
    [over('会議', 2), '明日は 会議'],
    [partial('明日は雨'), '明日は 会議 雨'],
  ],
}
for (const [name, lines] of Object.entries(sessions))
  test(`a recogniser’s lines become one text: ${name}`, () => {
    const join = createSpeechTranscript()
    for (const [line, text] of lines) assert.deepEqual(join(line), { ...line, text })
  })

test('two hundred sentences all stay, and an error changes none', () => {
  const join = createSpeechTranscript()
  const all = Array.from({ length: 200 }, (_, at) => `Sentence ${at}.`)
  all.forEach((text, at) => {
    join(partial(text))
    const heard = all.slice(0, at + 1).join(' ')
    assert.equal(join(over(text, at * 5)).text, heard)
  })
  const error = { error: 'mic-failed' }
  assert.equal(join(error), error)
  assert.equal(join(partial('')).text, all.join(' '))
})
