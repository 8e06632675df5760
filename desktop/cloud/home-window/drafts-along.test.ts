import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createDraftsAlong } from './drafts-along.ts'

const [HERE, CLOUD, OTHER] = ['http://127.0.0.1:8799', 'https://ana.example', 'https://ben.example']

test('unsent letters go wherever the bots live, as they were left, and none comes back once it was sent', async () => {
  let note: unknown
  const kept: Record<string, Record<string, string | undefined>> = { [HERE]: {}, [CLOUD]: {}, [OTHER]: {} }
  const store = (origin: string) => kept[origin] as Record<string, string | undefined>
  /** With each launch of the app. */
  const open = () =>
    createDraftsAlong({
      file: {
        read: () => note,
        write(value) {
          note = structuredClone(value)
        },
      },
      profile: () => ({
        readStorage: async (origin) => JSON.parse(JSON.stringify(store(origin))),
        changeStorage: async (origin, changes) => void Object.assign(store(origin), changes),
      }),
      here: () => HERE,
      clock: createMadeUpClock(),
      log: assert.fail,
    })
  const letters = (origin: string) => JSON.parse(JSON.stringify(store(origin)))

  kept[HERE] = { 'kiv-draft:trip': 'Dear', 'kiv-draft:rent': 'Sir', 'kiv-draft:both': 'Here', 'kiv-skin': 'dark' }
  kept[CLOUD] = { 'kiv-draft:both': 'There' }
  await open().follow()
  assert.deepEqual(letters(CLOUD), { 'kiv-draft:both': 'There' })
  await open().follow(CLOUD)
  const there = { 'kiv-draft:both': 'There', 'kiv-draft:trip': 'Dear', 'kiv-draft:rent': 'Sir' }
  assert.deepEqual(letters(CLOUD), there)

  // My Cloud fell silent before it got the last one.
  const last = { 'kiv-unsent:1': 'Come soon' }
  Object.assign(store(CLOUD), { 'kiv-draft:trip': 'Dear Ben', 'kiv-draft:rent': undefined, ...last })
  await open().follow(CLOUD)
  await open().follow()
  const home: Record<string, string> = {
    'kiv-draft:trip': 'Dear Ben',
    'kiv-draft:both': 'Here',
    'kiv-skin': 'dark',
    ...last,
  }
  assert.deepEqual(letters(HERE), home)

  // This computer's page shows the bots of My Cloud, too.
  await open().follow(CLOUD)
  Object.assign(store(HERE), { 'kiv-draft:trip': 'Dear Ben, come', 'kiv-unsent:1': undefined })
  await open().follow()
  Object.assign(home, { 'kiv-draft:trip': 'Dear Ben, come' })
  delete home['kiv-unsent:1']
  assert.deepEqual(letters(HERE), home, 'what was written or sent here since stays so')

  await open().follow(CLOUD)
  assert.deepEqual(letters(CLOUD), { 'kiv-draft:both': 'There', 'kiv-draft:trip': 'Dear Ben, come' })
  await open().follow(OTHER)
  assert.deepEqual(letters(OTHER), {}, 'another Cloud can be somebody else’s')
  await open().follow(CLOUD)
  // As when its account has left this computer.
  kept[CLOUD] = {}
  await open().follow()
  assert.deepEqual(letters(HERE), home, 'a page that knows nothing takes no letter away')

  note = { home: CLOUD, came: ['kiv-draft:trip', 'kiv-draft:both'] }
  kept[CLOUD] = { 'kiv-draft:trip': 'Dear Ben, stay', 'kiv-skin': 'light' }
  await open().follow()
  const after = { 'kiv-draft:trip': 'Dear Ben, stay', 'kiv-skin': 'dark' }
  assert.deepEqual(letters(HERE), after, 'an older version’s note tells as well what was written on or sent there')
})
