import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { offerWayOut } from './hanging-page.ts'

test('a server’s page that hangs can be left, or waited for, until it answers', async () => {
  const { shell, inside, person, seen, openPage } = createMemoryShell()
  const page = await openPage('https://office.example/')
  const window = shell.windows.holding(page)
  assert.ok(window)
  const clock = createMadeUpClock()
  let activeId = 'office'
  let left = 0
  offerWayOut(window, {
    places: {
      current: () => ({
        environments: [{ id: 'office', kind: 'remote', name: 'Office', origin: 'https://office.example' }],
        activeId,
      }),
    },
    desk: shell.desk,
    leave: () => void left++,
    t: englishText.t,
    clock,
  })
  inside(page).hang()
  assert.equal((await person.answer('Wait')).message, 'Office isn’t responding')
  await settle()
  assert.equal(seen.boxes.length, 0)
  await clock.pass(60_000)
  assert.equal(seen.boxes.length, 1, 'it still hangs')
  inside(page).comeBack()
  await settle()
  assert.deepEqual([seen.boxes.length, left], [0, 0])

  inside(page).hang()
  await person.answer('Open this computer')
  await settle()
  assert.equal(left, 1)

  activeId = 'local'
  inside(page).hang()
  await settle()
  assert.equal(seen.boxes.length, 0)
})
