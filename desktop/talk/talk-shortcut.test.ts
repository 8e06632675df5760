import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../platform/memory/shell.ts'
import type { Page } from '../../platform/pages.ts'
import { createDesktopPrefs } from '../app/preferences/desktop-prefs.ts'
import { createCalls } from './calls.ts'
import { TALK_SHORTCUT_UNAVAILABLE } from './talk-keys.ts'
import { createTalkShortcut } from './talk-shortcut.ts'

function start({ isOffered = true, taken = '' } = {}) {
  const { shell, person } = createMemoryShell()
  const preferences = createDesktopPrefs({ read: () => ({}), write() {} })
  const now = { isOffered, presses: 0, claims: 0 }
  if (taken) shell.desk.claimShortcut(taken, () => {})
  const shortcut = createTalkShortcut({
    claimShortcut(...claim) {
      now.claims += 1
      return shell.desk.claimShortcut(...claim)
    },
    preferences,
    available: () => now.isOffered,
    onPress() {
      now.presses += 1
    },
  })
  const isClaimed = (key: string) => {
    const before = now.presses
    try {
      person.press(key)
    } catch {
      return false
    }
    return now.presses > before
  }
  return { shortcut, preferences, now, isClaimed }
}
const [FIRST, SECOND] = ['Control+Alt+Space', 'Control+Shift+Space']

test('the chosen key calls talk while it is on, and another is claimed where an app has it', () => {
  const { shortcut, preferences, now, isClaimed } = start()
  assert.deepEqual(shortcut.state(), { ...TALK_SHORTCUT_UNAVAILABLE, available: true, enabled: true })
  assert.equal(isClaimed(FIRST), true)
  shortcut.set({ key: 'cmd-space' })
  assert.deepEqual([isClaimed(FIRST), shortcut.held()], [true, ['control', 'option']])
  assert.equal(shortcut.set({ enabled: false }).enabled, false)
  assert.equal(isClaimed(FIRST), false)
  shortcut.set({ enabled: true, key: 'ctrl-shift-space' })
  assert.deepEqual([isClaimed(FIRST), isClaimed(SECOND), shortcut.held()], [false, true, ['control', 'shift']])
  const { claims } = now
  shortcut.set({})
  assert.equal(now.claims, claims + 1)
  shortcut.close()
  assert.deepEqual([isClaimed(SECOND), preferences.talkKey()], [false, 'ctrl-shift-space'])

  const other = start({ taken: FIRST })
  assert.equal(other.shortcut.state().taken, true)
  assert.equal(other.shortcut.set({ key: 'ctrl-shift-space' }).taken, false)
  assert.equal(other.isClaimed(SECOND), true)
})

test('where the key isn’t offered, none is claimed and nothing is saved, until it is again', () => {
  const { shortcut, preferences, now, isClaimed } = start({ isOffered: false })
  const { available, enabled } = shortcut.set({ enabled: false, key: 'opt-shift-space' })
  assert.deepEqual([available, enabled, preferences.talkKey(), now.claims], [false, true, 'ctrl-opt-space', 0])
  now.isOffered = true
  shortcut.refresh()
  shortcut.refresh()
  assert.deepEqual([isClaimed(FIRST), now.claims], [true, 1])
  now.isOffered = false
  shortcut.refresh()
  assert.equal(isClaimed(FIRST), false)
})

test('a page has a call until it says otherwise, moves on or ends', async () => {
  const { inside, openPage } = createMemoryShell()
  const calls = createCalls()
  const ends: readonly ((page: Page) => unknown)[] = [
    (page) => calls.set(page, false),
    (page) => page.load('https://b.example/'),
    (page) => inside(page).crash(),
    (page) => page.close(),
  ]
  for (const end of ends) {
    const page = await openPage('https://a.example/')
    calls.set(page, true)
    calls.set(page, true)
    assert.equal(calls.active(), true)
    await end(page)
    assert.equal(calls.active(), false)
  }
})
