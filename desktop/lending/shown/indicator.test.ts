import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NoteText } from '../../../platform/desk.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { Lent } from '../../app/native/system-tray.ts'
import { createNativeText, englishText } from '../../ground/words/native-text.ts'
import type { LendingSummary } from '../grants/summary.ts'
import { createLendingIndicator } from './indicator.ts'

const MINUTE = 60_000
const nobody: LendingSummary = {
  ...{ lending: [], clouds: [], waiting: [], using: [], paused: false },
  ...{ terminal: true, terminalSwitch: true, busy: null, screen: null },
}
const lent = (...clouds: string[]): LendingSummary => ({ ...nobody, lending: clouds, clouds })
const away = { name: 'My Cloud', why: "this app can't reach it." }
const isOff = { ready: false, lent: false, reason: 'not-running', fix: 'start' } as const

function open() {
  const words = { ...englishText }
  const clock = createMadeUpClock()
  const [asked, notes, lines]: [unknown[], NoteText[], unknown[]] = [[], [], []]
  let shown: Lent | undefined
  let drawn = 0
  const ask = (what: string) => (how?: unknown) => void asked.push(how === undefined ? what : [what, how])
  const indicator = createLendingIndicator({
    show(next) {
      shown = next
      drawn += 1
    },
    tell: (line) => void lines.push(line),
    note: (text) => notes.push(text),
    dot: () => undefined,
    pause: ask('pause'),
    resume: ask('resume'),
    lendTerminal: ask('terminal'),
    seeActivity: ask('activity'),
    screen: {
      line: (status) => (status && !status.ready ? "Screen control isn't running" : null),
      fix: (status) => (status?.fix ? 'Start screen control' : null),
      start: ask('screen'),
    },
    clock,
    t: (key, params) => words.t(key, params),
  })
  return {
    indicator,
    words,
    clock,
    notes,
    lines,
    asked: () => asked.splice(0),
    drawn: () => drawn,
    lent: () => shown,
    /** A line that only reads stands in brackets. */
    rows: () =>
      (shown?.items ?? []).map(({ label = '-', enabled, checked }) =>
        enabled === false ? `[${label}]` : checked ? `✓ ${label}` : label,
      ),
    click: (row: string) => shown?.items.find(({ label }) => label === row)?.click?.(),
  }
}
const TERMINAL = 'Let Clouds run commands on this computer'
const below = ['-', 'Pause', `✓ ${TERMINAL}`, 'See activity']

test('each state reads as the person would say it', () => {
  const bot = (name: string, cloud: string) => ({ name, cloud, color: undefined })
  const cases: [summary: LendingSummary, rows: string[], title: string, tooltip?: string][] = [
    [lent('My Cloud', 'Studio'), ['[My Cloud and Studio can use this computer]', ...below], ''],
    [
      { ...lent('A', 'B', 'C'), using: ['A', 'B', 'C'] },
      ['[A, B and C are using this computer]', ...below],
      '3 Clouds are using this computer',
    ],
    [
      { ...lent('My Cloud', 'Client A'), using: ['My Cloud', 'Client A'], bots: [bot('IT Support', 'My Cloud')] },
      ['IT Support on My Cloud is using this computer', '[Client A is using this computer]', ...below],
      'IT Support and Client A are using this computer',
      'Marlzelk: IT Support on My Cloud is using this computer. Client A is using this computer',
    ],
    [
      { ...lent('My Cloud'), using: ['My Cloud'], bots: ['A', 'B', 'C'].map((name) => bot(name, 'My Cloud')) },
      [...['A', 'B', 'C'].map((name) => `${name} on My Cloud is using this computer`), ...below],
      '3 bots are using this computer',
    ],
    [
      { ...lent('My Cloud', 'Attic'), waiting: ['Attic'], typing: true },
      [
        '[My Cloud can use this computer]',
        '[Waiting for Attic to accept this computer]',
        '[When you type on this computer, bots use it]',
        ...below,
      ],
      '',
      'Marlzelk: My Cloud can use this computer. Waiting for Attic to accept this computer',
    ],
    [{ ...lent('Attic'), waiting: ['Attic'] }, ['[Waiting for Attic to accept this computer]', ...below], ''],
    [
      { ...nobody, problems: [away, { ...away, name: 'Studio' }] },
      [
        "[My Cloud can't use this computer: this app can't reach it.]",
        "[Studio can't use this computer: this app can't reach it.]",
        ...below,
      ],
      '',
      "Marlzelk: My Cloud can't use this computer: this app can't reach it. Studio can't use this computer: this app can't reach it.",
    ],
    [
      { ...lent('My Cloud'), screen: isOff },
      [
        '[My Cloud can use this computer, but not its apps and screen]',
        "[Screen control isn't running]",
        'Start screen control',
        ...below,
      ],
      '',
    ],
    [
      { ...lent('My Cloud'), lending: [], paused: true, screen: isOff },
      ["[Paused: My Cloud can't use this computer]", '-', 'Resume', 'See activity'],
      'Paused',
    ],
    [
      { ...lent('My Cloud'), lending: [], paused: true, pauseError: 'x' },
      [
        "[The pause isn't saved, and may end when the app restarts.]",
        ...['-', 'Retry saving pause', 'Resume', 'See activity'],
      ],
      'Saving the pause failed',
    ],
    [
      { ...lent('Garage'), terminalSwitch: false },
      ['[Garage can use this computer]', '-', 'Pause', 'See activity'],
      '',
    ],
    [lent('Attic\n\u202eTerminal: off'), ['[Attic\ufffd\ufffdTerminal: off can use this computer]', ...below], ''],
  ]
  for (const [summary, rows, title, tooltip] of cases) {
    const { indicator, ...seen } = open()
    indicator.update(summary)
    assert.deepEqual([seen.rows(), seen.lent()?.title], [rows, title])
    if (tooltip) assert.equal(seen.lent()?.tooltip, tooltip)
  }
})

test('it is drawn for what the person can see, shows what is saved, and goes with the last place', () => {
  const { indicator, words, asked, rows, click, drawn, lent: shown, lines } = open()
  indicator.update(nobody)
  assert.equal(drawn(), 0)
  indicator.update({ ...lent('My Cloud'), waiting: ['My Cloud'] })
  indicator.update(lent('My Cloud'))
  indicator.update({ ...lent('My Cloud'), busy: { env: 'c', action: 'read_file' } })
  assert.deepEqual([drawn(), lines], [2, [undefined, 'My Cloud can use this computer']])

  for (const row of ['Pause', 'See activity', TERMINAL]) click(row)
  assert.deepEqual(asked(), ['pause', 'activity', ['terminal', false]])
  assert.deepEqual([drawn(), rows().includes(`✓ ${TERMINAL}`)], [3, true])
  indicator.update({ ...lent('My Cloud'), terminal: false })
  click(TERMINAL)
  assert.deepEqual([asked(), rows().includes(TERMINAL)], [[['terminal', true]], true])

  words.t = createNativeText({ saved: 'de' }).t
  indicator.relabel()
  assert.ok(rows().includes('Aktivität ansehen'))
  indicator.update(nobody)
  indicator.relabel()
  assert.equal(shown(), undefined)
})

test('a trouble that lasts ten minutes is told once, and anew when it comes back', async () => {
  const { indicator, clock, notes } = open()
  const trouble = { ...lent('My Cloud'), problems: [away] }
  const told = async (summary: LendingSummary, minutes: number) => {
    indicator.update(summary)
    await clock.pass(minutes * MINUTE)
    return notes.splice(0).map(({ title, body }) => `${title}: ${body}`)
  }
  const note = `My Cloud can't use this computer: ${away.why}`
  assert.deepEqual(await told(trouble, 9), [])
  assert.deepEqual(await told({ ...trouble, using: ['My Cloud'] }, 2), [note])
  assert.deepEqual(await told(trouble, 20), [])
  assert.deepEqual(await told(lent('My Cloud'), 1), [])
  assert.deepEqual(await told(trouble, 9), [])
  assert.deepEqual(await told({ ...lent('My Cloud'), lending: [], paused: true }, 20), [])
  assert.deepEqual(await told(trouble, 11), [note])
})
