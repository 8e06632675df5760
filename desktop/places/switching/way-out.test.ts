import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { offerWayOut } from './way-out.ts'

async function open() {
  const { shell, inside, person, seen, openPage } = createMemoryShell()
  const page = await openPage('https://office.example/')
  const window = shell.windows.holding(page)
  assert.ok(window)
  const clock = createMadeUpClock()
  const now = { activeId: 'office', left: 0, offers: true }
  inside(page).answerScripts(() => now.offers)
  offerWayOut(window, {
    places: {
      current: () => ({
        environments: [
          { id: 'office', kind: 'remote', name: 'Office', origin: 'https://office.example' },
          { id: 'lab', kind: 'remote', name: 'Lab', origin: 'https://lab.example' },
        ],
        activeId: now.activeId,
      }),
    },
    desk: shell.desk,
    leave() {
      now.left += 1
      now.activeId = 'local'
    },
    t: englishText.t,
    clock,
  })
  return { page, window, inside: inside(page), clock, person, boxes: () => seen.boxes.length, now }
}

test('a server’s page that hangs can be left, or waited for, until it answers', async () => {
  const { page, inside, clock, person, boxes, now } = await open()
  inside.hang()
  assert.equal((await person.answer('Wait')).message, 'Office isn’t responding')
  await settle()
  assert.equal(boxes(), 0)
  await clock.pass(60_000)
  assert.equal(boxes(), 1, 'it still hangs')
  inside.comeBack()
  await settle()
  assert.deepEqual([boxes(), now.left], [0, 0])

  for (let ends = 0; ends < 3; ends += 1) {
    assert.equal(boxes(), 0)
    inside.crash()
    await page.load('https://office.example/')
    await clock.pass(10_000)
  }
  assert.equal(boxes(), 1, 'it ends whenever the person wants to leave it')
  await clock.pass(120_000)
  assert.equal(boxes(), 0)

  inside.hang()
  await person.answer('Open this computer')
  await settle()
  assert.equal(now.left, 1)

  inside.hang()
  await settle()
  assert.equal(boxes(), 0)
})

test('a server’s page with nothing to press, or never at rest, can be left, and a slow one isn’t asked about', async () => {
  const { page, window, clock, person, boxes, now } = await open()
  now.offers = false
  await clock.pass(20_000)
  now.offers = true
  await clock.pass(30_000)
  now.offers = false
  window.hide()
  await clock.pass(60_000)
  assert.equal(boxes(), 0, 'nobody waits for it')
  window.show()
  await clock.pass(24_000)
  assert.equal(boxes(), 1)
  now.offers = true
  await clock.pass(1_000)
  assert.equal(boxes(), 0, 'it came after all')
  await page.load('data:text/html,an error')
  await clock.pass(30_000)
  assert.equal(boxes(), 1)
  await page.load('http://127.0.0.1:8799/home')
  await clock.pass(30_000)
  assert.equal(boxes(), 0, 'a screen says what is going on')

  for (let second = 0; second < 40; second += 1) {
    now.activeId = second % 2 ? 'office' : 'lab'
    await page.load(`https://${now.activeId}.example/`)
    await clock.pass(1_000)
    assert.equal(boxes(), 0, 'the person only goes from place to place')
  }
  now.activeId = 'office'
  for (let second = 0; second < 30; second += 1) {
    await page.load('https://office.example/')
    await clock.pass(1_000)
  }
  await person.answer('Open this computer')
  await clock.pass(60_000)
  assert.deepEqual([boxes(), now.left], [0, 1])
})
