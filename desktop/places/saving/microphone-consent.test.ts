import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { EnvironmentsState, RemoteEntry } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { withActive, withoutEnvironment } from '../environments/edits.ts'
import { createMicrophoneConsent } from './microphone-consent.ts'

const office: RemoteEntry = { id: 'office', kind: 'remote', name: 'Office', origin: 'https://office.example' }

function onScreen() {
  const { shell, person, seen, openPage } = createMemoryShell()
  let state: EnvironmentsState = { environments: [office], activeId: 'office' }
  const places = {
    current: () => state,
    persistEnvironments(next: EnvironmentsState) {
      state = next
    },
  }
  /** Who answers at the address, and whom the person lets hear them there. */
  const servers = { there: 'office', allowed: '' }
  const consent = createMicrophoneConsent({
    places,
    desk: shell.desk,
    mainWindow: () => shell.windows.all()[0],
    servers: {
      hears: () => servers.there === servers.allowed,
      mayHear: async () => servers.there === servers.allowed,
      async letHear() {
        servers.allowed = servers.there
      },
    },
    t: englishText.t,
  })
  return {
    consent,
    servers,
    places,
    person,
    seen,
    openPage,
    entry: () => state.environments[0] as RemoteEntry | undefined,
  }
}

test('the server on screen is asked for once at a time, and a yes is saved with it', async () => {
  const { consent, servers, places, person, seen, entry } = onScreen()
  assert.equal(consent.ask('https://other.example'), undefined)
  const first = consent.ask(office.origin)
  assert.equal(consent.ask(office.origin), first)
  assert.equal(seen.boxes.length, 1)
  assert.equal((await person.answer('Allow')).message, 'Let Office use the microphone?')
  await first
  assert.equal(entry()?.microphone, true)
  assert.equal(consent.ask(office.origin), undefined)
  servers.there = 'somebody else'
  assert.equal(consent.inDoubt(), true)
  const again = consent.ask(office.origin)
  await person.answer()
  await again
  assert.equal(consent.inDoubt(), true)
  servers.there = 'office'
  assert.equal(consent.inDoubt(), false)
  places.persistEnvironments(withActive(places.current(), 'local'))
  assert.equal(consent.ask(office.origin), undefined)
})

test('a no, also by closing the box, holds until the place is forgotten', async () => {
  const { consent, person, entry } = onScreen()
  const first = consent.ask(office.origin)
  await person.answer()
  await first
  assert.equal(consent.ask(office.origin), undefined)
  consent.forget(office.origin)
  assert.ok(consent.ask(office.origin))
  assert.equal(entry()?.microphone, undefined)
})

test('an answer that comes after the place was forgotten counts for nothing', async () => {
  const { consent, places, person, entry } = onScreen()
  const first = consent.ask(office.origin)
  places.persistEnvironments(withoutEnvironment(places.current(), 'office'))
  await person.answer('Allow')
  await first
  assert.equal(entry(), undefined)
})

test('the question goes with the page that asked: over the next place it would seem to be about that one', async () => {
  const { consent, seen, openPage } = onScreen()
  const page = await openPage(office.origin)
  const first = consent.ask(office.origin)
  await page.load(`${office.origin}/chats`)
  assert.equal(seen.boxes.length, 1)
  await page.load('http://127.0.0.1:8799/')
  assert.equal(seen.boxes.length, 0)
  await first
  assert.ok(consent.ask(office.origin), 'which was no answer')
})
