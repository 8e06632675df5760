import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NoteFailure } from '../../../platform/desk.ts'
import { createMemoryShell, type MemoryOptions } from '../../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { readBotPicture } from './bot-picture.ts'
import { createNotifications } from './notifications.ts'
import { createSystemAnswers } from './system-answers.ts'
import { createWindowsSwitch } from './windows-switch.ts'

const OFFICE = 'https://office.example'
const file = () => {
  const kept: { value?: unknown } = {}
  return {
    kept,
    read: () => kept.value,
    write(value: unknown) {
      kept.value = value
    },
  }
}

/** The notes of an app on one system, asked for by the page of a server. */
async function notes(
  platform: NodeJS.Platform,
  { kept = file(), ...given }: MemoryOptions & { kept?: ReturnType<typeof file> } = {},
) {
  const { shell, openPage, ...world } = createMemoryShell(given)
  const clock = createMadeUpClock()
  const { desk, pictures, profiles } = shell
  const page = await openPage(OFFICE)
  const clicked: unknown[] = []
  const registry = { says: '    ToastEnabled    REG_DWORD    0x1', reads: 0 }
  const answers = createSystemAnswers({
    platform,
    file: kept,
    supported: desk.showsNotes,
    windowsOff: createWindowsSwitch({
      clock,
      async run() {
        registry.reads += 1
        return registry.says
      },
    }),
  })
  const { show, test, ...rest } = createNotifications({
    desk,
    answers,
    clicks: { arrived() {}, clicked: ({ id }, conversation) => void clicked.push([id, conversation]) },
    reveal: () => void clicked.push('revealed'),
    pictureOf: (address, origin) => readBotPicture(address, { origin, fetch: profiles.get().fetch, pictures, clock }),
    platform,
    clock,
  })
  const asker = (place = 'office') => ({ page, origin: OFFICE, place: { id: place, open: async () => {} } })
  return {
    ...rest,
    ...world,
    desk,
    pictures,
    clock,
    kept,
    clicked,
    registry,
    show: (note: unknown, place?: string) => show(asker(place), note),
    async test(note: unknown = { title: 'Hello' }) {
      const { state, ...result } = await test(asker(), note)
      return [state, Object(result).tested]
    },
  }
}
const said = { title: 'Ada', body: 'Done', botId: 'ada', threadId: 'chat' }

test('a bot’s newer words take the place of the earlier ones, and a click leads to where they were said', async () => {
  const { show, seen, person, clicked } = await notes('linux')
  const titles = () => seen.notes.map(({ title }) => title)
  await show({ ...said, title: 'one' })
  await show({ ...said, title: 'two', threadId: 'task' })
  await show({ ...said, title: 'elsewhere' }, 'workspace')
  await show({ ...said, title: 'three' })
  await show({ ...said, title: 'four', tag: 'task', threadId: 'other' })
  assert.deepEqual(titles(), ['elsewhere', 'three', 'four'])
  // The earlier one’s end has not let go of the one that took its place.
  await show({ ...said, title: 'five' })
  assert.deepEqual(titles(), ['elsewhere', 'four', 'five'])
  for (const title of ['four', 'elsewhere']) await person.clickNote(title)
  assert.deepEqual(clicked, [
    ['office', { botId: 'ada', threadId: 'other' }],
    ['workspace', { botId: 'ada', threadId: 'chat' }],
  ])
})

test('a page is told when nothing was shown, so that it does it itself', async () => {
  const { show, seen, kept } = await notes('linux')
  const { title: _, ...untitled } = said
  const unfit = [
    undefined,
    'Ada',
    untitled,
    { ...said, title: 5 },
    { ...said, botId: '' },
    { ...said, threadId: 'a/b' },
  ]
  for (const note of unfit) assert.equal(await show(note), false)
  assert.deepEqual([seen.notes, kept.kept], [[], {}])
  assert.equal(await show({ ...said, body: 5, silent: 'yes', title: 'x'.repeat(2_000) }), true)
  assert.deepEqual(
    seen.notes.map(({ title, body, silent }) => [title.length, body, silent]),
    [[1_024, '', false]],
  )
  const nowhere = await notes('linux', { without: ['notes'] })
  assert.equal(await nowhere.show(said), false)
  assert.deepEqual(await nowhere.test(), ['unsupported', undefined])
})

test('a bot’s picture comes from its own server alone, and keeps no note waiting', async () => {
  const { show, seen, web, pictures, clock } = await notes('linux')
  const photo = Buffer.from(pictures.fromPixels(new Uint8Array(16), { width: 2, height: 2 }).png())
  for (const place of [OFFICE, 'https://other.example']) web.reply(`${place}/ada.png`, () => new Response(photo))
  web.reply(`${OFFICE}/gone.png`, () => new Response(photo, { status: 404 }))
  web.reply(`${OFFICE}/endless.png`, () => new Response(new Uint8Array(5 * 2 ** 20)))
  web.redirect(`${OFFICE}/away.png`, 'https://other.example/ada.png')
  web.hold(`${OFFICE}/late.png`)
  const cases = [
    ['/ada.png', true],
    [`${OFFICE}/ada.png`, true],
    ['https://other.example/ada.png', false],
    ...['/away.png', '/gone.png', '/endless.png', '/late.png', '/page', 'https://', ''].map((at) => [at, false]),
  ] as const
  for (const [picture, isShown] of cases) {
    const shown = show({ ...said, picture })
    if (picture === '/late.png') await clock.pass(1_500)
    assert.equal(await shown, true)
    assert.equal(seen.notes.at(-1)?.picture !== undefined, isShown, String(picture))
  }
  assert.ok(!web.requests.some(({ url }) => url.startsWith('https://other.example')))
})

const refused = (reason = 'not now'): NoteFailure => ({ reason, refused: true })

test('each system’s word on the app’s notes is known, and kept where it counts', async () => {
  type Said = Parameters<ReturnType<typeof createMemoryShell>['system']['answerNotes']>[0]
  const cases: [
    NodeJS.Platform,
    before: string | undefined,
    ...says: [Said, state: string, kept: string | undefined][],
  ][] = [
    ['darwin', undefined, ['shown', 'on', 'shown']],
    ['darwin', undefined, [refused(), 'asking', undefined], [refused(), 'blocked', 'failed'], ['shown', 'on', 'shown']],
    ['darwin', 'shown', [refused(), 'blocked', 'failed']],
    ['win32', undefined, [refused('(HRESULT: -2143420143)'), 'blocked', 'failed']],
    ['win32', undefined, [refused('(HRESULT: -2147024809)'), 'on', undefined]],
    ['linux', undefined, [refused(), 'blocked', 'failed'], ['shown', 'on', 'shown']],
    ['linux', 'shown', [{ reason: 'the bus is gone', refused: false }, 'on', 'shown']],
  ]
  for (const [platform, before, ...says] of cases) {
    const made = await notes(platform)
    if (before) made.kept.write({ v: 1, last: before })
    const first = platform === 'darwin' && !before ? 'unasked' : 'on'
    assert.deepEqual(await made.status(), { state: first, settings: platform !== 'linux' })
    for (const [answer, state, kept] of says) {
      made.system.answerNotes(answer)
      assert.deepEqual(await made.test(), [state, answer === 'shown' ? 'shown' : 'failed'], `${platform} ${before}`)
      assert.deepEqual(made.kept.kept.value, kept && { v: 1, last: kept })
    }
    const next = await notes(platform, { kept: made.kept })
    const last = says.at(-1)?.[1]
    assert.equal((await next.status()).state, last)
  }
  const foreign = await notes('linux')
  foreign.kept.write({ v: 2, last: 'failed' })
  assert.equal((await foreign.status()).state, 'on')
})

test('what becomes of a bot’s note counts like a trial, which waits for the system only so long', async () => {
  const { show, status, system, kept, test: tryOne, clock, person, clicked, seen } = await notes('linux')
  system.answerNotes(refused())
  await show(said)
  await settle()
  assert.equal((await status()).state, 'blocked')
  system.answerNotes('nothing')
  const trial = tryOne()
  await clock.pass(8_000)
  assert.deepEqual(await trial, ['blocked', 'unknown'])
  assert.deepEqual(kept.kept.value, { v: 1, last: 'failed' })
  const before = seen.notes.length
  system.answerNotes('shown')
  assert.deepEqual(await tryOne(), ['on', 'shown'])
  assert.equal(seen.notes.length, before + 1, 'an earlier trial stays')
  await person.clickNote('Hello')
  assert.deepEqual(clicked, ['revealed'])
})

test('Windows is asked now and then whether it shows any notes', async () => {
  const { status, clock, registry, kept } = await notes('win32')
  kept.write({ v: 1, last: 'shown' })
  const states = []
  for (const says of ['ToastEnabled  REG_DWORD  0x0', '', 'ERROR: none', 'toastenabled REG_DWORD 0x1']) {
    registry.says = says
    states.push((await status()).state, (await status()).state)
    await clock.pass(30_001)
  }
  assert.deepEqual(states, ['blocked', 'blocked', 'on', 'on', 'on', 'on', 'on', 'on'])
  assert.equal(registry.reads, 4)
})

test('the system’s settings open where there are any for notes', async () => {
  for (const [platform, opens] of [
    ['darwin', /^x-apple.systempreferences:.*id=com.marlzelk.app$/],
    ['win32', /^ms-settings:notifications$/],
  ] as const) {
    const { openSettings, seen } = await notes(platform)
    assert.equal(openSettings(), true)
    assert.match(seen.opened[0] ?? '', opens)
  }
  assert.equal((await notes('linux')).openSettings(), false)
})
