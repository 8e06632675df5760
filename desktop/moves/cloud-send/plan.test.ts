import assert from 'node:assert/strict'
import { test } from 'node:test'
import { differenceSignature, planSend, waitingRows } from './plan.ts'
import type { SentPair } from './send-record.ts'
import { readSummary } from './summary.ts'

type Listed = Readonly<Record<string, Readonly<Record<string, string>> & { readonly returning?: never }>>

const kindOf = (key: string) => key.split(':')[0] ?? ''
const items = (listed: Listed, more: object = {}) => {
  const entries = Object.entries(listed).map(([key, parts]) => ({ key, kind: kindOf(key), label: key, parts, ...more }))
  return readSummary({ v: 1, items: entries })?.items ?? new Map()
}
const sentParts = (parts: Readonly<Record<string, SentPair>>) => new Map(Object.entries(parts))

test('each part goes by what it was here and there when it last went', () => {
  const cases: readonly [
    name: string,
    here: string,
    there: string,
    last: SentPair | undefined,
    outcome: 'goes' | 'differs' | 'stays' | 'in step',
    more?: { key?: string; force?: true; unfinished?: true; returning?: true },
  ][] = [
    ['changed here alone', 's2', 's1', ['s1', 's1'], 'goes'],
    ['changed on both', 't2', 't9', ['t1', 't1'], 'differs'],
    ['changed on both, and asked for', 't2', 't9', ['t1', 't1'], 'goes', { force: true }],
    ['changed there alone', 's1', 's5', ['s1', 's1'], 'stays'],
    ['changed there alone, and asked for', 's1', 's5', ['s1', 's1'], 'stays', { force: true }],
    ['the same without ever having gone', 'n1', 'n1', undefined, 'in step'],
    ['never went, and is otherwise there', 'n1', 'n2', undefined, 'differs'],
    ['never went, and nothing is there', 'p1', '-', undefined, 'goes'],
    ['a login that each side has of its own', '1', '9', undefined, 'in step', { key: 'login:a.test|me' }],
    ['may not have gone', 's1', 's5', ['s1', 's1'], 'goes', { unfinished: true }],
    ['may not have gone, but did', 's5', 's5', ['s1', 's1'], 'in step', { unfinished: true }],
    ['a login that must go once more', '1', '1', ['1', '1'], 'goes', { key: 'login:a.test|me', unfinished: true }],
    ['on its way back', 's1', 's5', ['s1', 's1'], 'goes', { returning: true }],
  ]
  for (const [name, mine, theirs, last, outcome, { key = 'bot:ember', force, unfinished, returning } = {}] of cases) {
    const plan = planSend({
      here: items({ [key]: { constructor: mine } }),
      there: items({ [key]: { constructor: theirs } }, returning && { returning }),
      sent: new Map(last && [[key, sentParts({ constructor: last })]]),
      unfinished: new Map(unfinished && [[key, ['constructor']]]),
      force: new Set(force && [key]),
    })
    const [row] = plan.rows
    const found = row?.parts ? 'goes' : row?.differs ? 'differs' : plan.inStep.size ? 'in step' : 'stays'
    assert.equal(found, outcome, name)
  }
})

test('an item that the Cloud lacks goes once, with what belongs to it', () => {
  const here = items({ 'skill:juno:maps': { text: 'a' }, 'bot:juno': { name: 'a' }, 'login:a.test|me': { saved: '1' } })
  const states = (more: Partial<Parameters<typeof planSend>[0]>) => {
    const plan = planSend({ here, there: new Map(), ...more })
    return { ...plan, states: Object.fromEntries(plan.rows.map(({ key, state }) => [key.split(':')[0], state])) }
  }
  const whole = states({ sent: new Map([['skill:juno:maps', new Map()]]) })
  assert.deepEqual(whole.states, { bot: 'only-here', skill: 'only-here', login: 'only-here' })
  assert.deepEqual(
    waitingRows(whole.rows).map(({ kind }) => kind),
    ['bot', 'login'],
  )

  // Even an empty record says that it went.
  const went = states({ sent: new Map([['bot:juno', new Map()]]) })
  assert.deepEqual([went.states.bot, went.states.skill, went.removed], ['removed', 'removed', ['bot:juno']])
  assert.deepEqual(states({ off: new Map([['bot:juno', 'you']]) }).states.skill, 'off')

  const there = items({ 'bot:juno': { name: 'a' }, 'bot:miso': { name: 'b' } })
  const gone = { there, sent: new Map([['skill:juno:maps', new Map()]]) }
  assert.equal(states(gone).states.skill, 'removed')
  const replaced = states({ ...gone, unfinished: new Map([['skill:juno:maps', ['text']]]) })
  assert.equal(replaced.states.skill, 'only-here', 'the send itself had taken it away')
  assert.deepEqual(
    replaced.cloudOnly.map(({ key }) => key),
    ['bot:miso'],
  )

  const back = states({ there, off: new Map([['bot:juno', 'removed']]) })
  assert.deepEqual([back.states.bot, back.back], ['on-both', ['bot:juno']], 'the Cloud lists it again')
  assert.notEqual(differenceSignature(whole.rows), differenceSignature(back.rows))
})

test('of a summary, what is malformed is left out alone', () => {
  const parts = { soul: 'a1', '../x': 'a', title: 7, constructor: 'c' }
  const read = readSummary({
    v: 1,
    appVersion: 3,
    chats: true,
    vault: 1,
    items: [
      { key: 'bot:ember', kind: 'bot', label: 'x'.repeat(300), id: '../../etc', parts },
      { key: 'skill:ember:maps', kind: 'skill', bot: 'another', parts: {} },
      { key: 'evil', kind: 'bot', parts: {} },
      { key: 'bot:a', kind: 'spaceship', parts: {} },
      { key: 'bot:b', kind: 'bot' },
      null,
    ],
  })
  assert.deepEqual([...(read?.items.keys() ?? [])], ['bot:ember', 'skill:ember:maps'])
  const [bot, skill] = [...(read?.items.values() ?? [])]
  assert.deepEqual([...(bot?.parts.keys() ?? [])], ['soul', 'constructor'])
  assert.deepEqual([bot?.id, bot?.label.length, skill?.id, skill?.bot], ['ember', 200, 'maps', 'ember'])
  assert.deepEqual([read?.appVersion, read?.chats, read?.vault], [null, false, true])
  for (const value of [undefined, [], { v: 2, items: [] }, { v: 1, items: {} }]) {
    assert.equal(readSummary(value), undefined)
  }
})
