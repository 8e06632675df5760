import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { readLook } from './rail-look.ts'
import { createWindowRail } from './window-rail.ts'

const own = 'http://127.0.0.1:8799'

/** A window on a server's page, with a rail that has places to show unless `wanted` is false. */
async function open({ wanted = true, railHidden = false, windowFrame = true } = {}) {
  const { shell, inside, seen, web } = createMemoryShell()
  const clock = createMadeUpClock()
  const facts = { wanted, railHidden, windowFrame, address: `${own}/rail`, opening: false, changes: 0, isHeld: false }
  const computer: string[] = []
  const log: string[] = []
  const rail = createWindowRail({
    windows: shell.windows,
    bridge: { script: '' },
    address: () => facts.address,
    wanted: () => facts.wanted,
    prefs: {
      railHidden: () => facts.railHidden,
      setRailHidden(hidden) {
        facts.railHidden = hidden === true
      },
      setPlacesBeside(on) {
        facts.wanted = on === true
      },
      windowFrame: () => facts.windowFrame,
    },
    opening: () => facts.opening,
    changed() {
      facts.changes += 1
    },
    newDocument(isHeld) {
      facts.isHeld = isHeld
    },
    openComputer: async (page) => computer.push(page),
    clock,
    log: (line) => log.push(line),
  })
  rail.install(shell.hub)
  const make = () => {
    const window = shell.windows.make({ title: '', box: { width: 1440, height: 900 }, bridge: { script: '' } })
    rail.attach(window)
    return window
  }
  const window = make()
  await window.page.load('https://office.example/')
  await settle()
  const heard = (page = window.page) => inside(page).received.splice(0)
  const railPage = () => rail.page() as NonNullable<ReturnType<typeof rail.page>>
  return {
    ...{ web, rail, window, make, clock, facts, computer, log, inside, heard, railPage },
    beside: inside(window.page),
    box: () => seen.look(window).views.map(({ box }) => `${box.width} × ${box.height}`)[0],
    buttons: () => seen.look(window).buttonsAt,
    /** What the page beside heard of its room since the last look. */
    room: () => heard().flatMap(([channel, width]) => (channel === 'rail:beside' ? [width] : [])),
    next: async () => {
      await window.page.load('https://office.example/next')
      await settle()
    },
  }
}

test('the rail is a strip beside the page, and the whole window while a sheet is open', async () => {
  const { rail, window, facts, box, room, inside, railPage, beside } = await open()
  const page = railPage()
  assert.deepEqual([box(), room(), facts.changes], ['36 × 900', [36], 1])
  assert.equal(page.url(), `${own}/rail`)
  window.page.setZoom(2)
  await inside(page).call('rail:expand', true)
  assert.deepEqual([box(), page.focused(), page.zoom()], ['1440 × 900', true, 2])
  page.setZoom(2.5)
  // A new document has no sheet open, and an empty view would swallow every click.
  await page.load(`${own}/rail`)
  assert.deepEqual([box(), window.page.focused(), window.page.zoom()], ['36 × 900', true, 2.5])

  await inside(page).follow(`${own}/`)
  assert.equal(await inside(page).open('https://elsewhere.example/'), undefined)
  assert.equal(page.url(), `${own}/rail`)
  const frame = inside(page).addFrame(`${own}/rail`)
  for (const stranger of [beside, frame])
    await assert.rejects(stranger.call('rail:expand', true), /rail:expand is only available to the window's rail/)

  facts.wanted = false
  rail.refresh()
  assert.deepEqual([box(), room()], [undefined, [0]])
  facts.wanted = true
  rail.refresh()
  assert.deepEqual([box(), railPage()], ['36 × 900', page])
  window.destroy()
  assert.deepEqual([rail.shown(), page.alive()], [false, false])
})

test('what the person writes after a click on a place in the strip goes to that place', async () => {
  const { rail, window, facts, railPage, next } = await open()
  railPage().focus()
  await next()
  assert.equal(window.page.focused(), false, 'a page took the keyboard by loading anew')
  facts.opening = true
  await next()
  assert.equal(window.page.focused(), true)

  // It was there already.
  railPage().focus()
  for (const opening of [true, false]) {
    facts.opening = opening
    rail.refresh()
    assert.equal(window.page.focused(), !opening)
  }
})

test('a rail that nobody wants comes for a sheet alone, over a page that stays where it is', async () => {
  const { rail, box, room, facts, inside, railPage, next, window, make } = await open({
    wanted: false,
    railHidden: true,
  })
  assert.equal(rail.page(), undefined)
  rail.holdOpen(true)
  await next()
  assert.deepEqual([box(), room()], ['36 × 900', []])

  // In the sheet, the person has it stay.
  const page = inside(railPage())
  assert.deepEqual([await page.call('rail:kept'), await page.call('rail:keep', true)], [false, true])
  rail.holdOpen(false)
  assert.deepEqual([box(), room(), facts.railHidden], ['36 × 900', [36], false])
  assert.equal(await page.call('rail:keep', false), false)
  assert.deepEqual([box(), room()], [undefined, [0]])

  // A sheet that was open as its window closed doesn't come back with the next one.
  rail.holdOpen(true)
  await railPage().load(`${own}/rail`)
  assert.equal(facts.isHeld, true)
  window.close()
  facts.wanted = true
  await make().page.load('https://office.example/')
  await settle()
  assert.deepEqual([rail.shown(), facts.isHeld], [true, false])
})

test('its page loads again after a failure, and when its server has moved', async () => {
  const { rail, facts, railPage, web, inside, clock } = await open()
  const loads: string[] = []
  railPage().on('started', ({ url }) => loads.push(url))
  const refresh = async () => {
    rail.refresh()
    await settle()
    await settle()
  }
  await refresh()
  const moved = 'http://127.0.0.1:18799/rail'
  facts.address = moved
  web.fail(moved, 'ERR_CONNECTION_REFUSED')
  await refresh()
  await refresh()
  facts.address = `${own}/rail`
  await refresh()
  await refresh()
  assert.deepEqual(loads, [moved, moved, `${own}/rail`])

  // Its scripts don't come, however often it is loaded.
  inside(railPage()).answerScripts((script) => script.includes('import('))
  await railPage().load(`${own}/rail`)
  for (const [ms, count] of [
    [0, 5],
    [900, 5],
    [100, 6],
  ] as const) {
    await settle()
    await clock.pass(ms)
    await settle()
    assert.equal(loads.length, count)
  }
})

test('who hid the rail gets it back beside a page that has no button for it', async () => {
  const { clock, box, beside, next, inside, window, facts, heard, rail } = await open({ railHidden: true })
  await clock.pass(4_999)
  assert.deepEqual(await beside.call('rail:offer'), { available: true, hidden: true })
  await clock.pass(5_000)
  assert.equal(box(), undefined)

  await next()
  await clock.pass(4_999)
  assert.equal(box(), undefined)
  await clock.pass(1)
  assert.deepEqual([box(), facts.railHidden], ['36 × 900', true])
  await next()
  await beside.call('rail:offer')
  assert.equal(box(), undefined)

  inside(window.page).hang()
  assert.equal(box(), '36 × 900')
  inside(window.page).comeBack()
  assert.equal(box(), undefined)

  assert.deepEqual(await beside.call('rail:hide', 'yes'), { available: true, hidden: false })
  await beside.call('rail:hide', true)
  heard()
  facts.wanted = false
  rail.refresh()
  rail.refresh()
  assert.deepEqual(heard(), [['rail:state', { available: false, hidden: true }]])
})

test('the page beside says what the foot can open, and nothing else gets through', async () => {
  const { beside, inside, railPage, heard, next, computer } = await open()
  const page = inside(railPage())
  const news = () => heard(railPage()).flatMap(([channel, on]) => (channel === 'rail:unread' ? [on] : []))
  assert.deepEqual(news(), [null])
  await beside.call('rail:unread', 'yes')
  await beside.call('rail:unread', true)
  await next()
  await next()
  assert.deepEqual(news(), [false, true, null])

  heard()
  await page.call('rail:act', 'plan')
  assert.deepEqual(heard(), [['rail:act', 'plan']])
  const opens = /rail:act opens only team-map, plan, announcements, shortcuts, about/
  await assert.rejects(page.call('rail:act', 'javascript:alert()'), opens)
  await beside.call('rail:open-computer', 'phone')
  await beside.call('rail:open-computer', '../../etc')
  assert.deepEqual(computer, ['phone', ''])
  for (const channel of ['rail:offer', 'rail:hide', 'rail:unread', 'rail:open-computer', 'rail:draws-frame'])
    await assert.rejects(page.call(channel, true), /only available to the page beside the window's rail/)
})

test('a page that draws no frame gets the window’s buttons where it left room for them', async () => {
  const { clock, beside, next, buttons, heard, railPage } = await open()
  const framed = () => heard(railPage()).flatMap(([channel, on]) => (channel === 'rail:framed' ? [on] : []))
  await beside.call('rail:draws-frame')
  await clock.pass(6_000)
  assert.deepEqual([buttons(), framed()], [undefined, [true]])
  await next()
  await clock.pass(4_999)
  assert.equal(buttons(), undefined)
  await clock.pass(1)
  assert.deepEqual([buttons(), framed()], [{ x: 16, y: 16 }, [false]])
  await beside.call('rail:draws-frame')
  assert.deepEqual([buttons(), framed()], [{ x: 12, y: 11 }, [true]])
  const plain = await open({ windowFrame: false })
  assert.deepEqual(plain.clock.waits(), [])
})

test('the rail wears the look of the page beside it, whole or not at all', async () => {
  const { rail, beside, next, heard, railPage, inside, make } = await open()
  const looks = () => heard(railPage()).flatMap(([channel, look]) => (channel === 'rail:look' ? [look] : []))
  assert.deepEqual(looks(), [])
  const themed = { skin: 'midnight', paint: { '--color-frame': '#101418', '--font-sans': '"A B", sans-serif' } }
  beside.tell('rail:look', { ...themed, more: 1 })
  inside(railPage()).tell('rail:look', { skin: 'pop' })
  rail.wearSkin('atelier')
  await next()
  assert.deepEqual(looks(), [themed, themed, { skin: 'atelier', paint: {} }])

  // Unseen, a sheet would have the clicks that are meant for the page.
  const unseen = { skin: 'midnight', paint: { '--color-card': '#0000', '--color-ink': '#0000' } }
  beside.tell('rail:look', unseen)
  await inside(railPage()).call('rail:expand', true)
  beside.tell('rail:look', unseen)
  await inside(railPage()).call('rail:expand', false)
  const plain = { skin: 'midnight', paint: {} }
  assert.deepEqual(looks(), [unseen, plain, plain, unseen])
  make()
  await settle()
  assert.deepEqual(looks(), [])

  const paint = (name: string, value: unknown) => readLook({ skin: 'pop', paint: { [name]: value } })
  assert.ok(paint('--color-frame', 'oklch(0.97 0.01 90)') && paint('--tracking-ui', '0'))
  const bad: [string, unknown][] = [
    ['color', 'red'],
    ['--color-frame', 'red; background: blue'],
    ['--color-frame', 'URL(x)'],
    ['--color-frame', 3],
    ['--color-frame', undefined],
    ['--font-sans', 'a{}'],
    ['--code-color-scheme', 'auto'],
  ]
  for (const [name, value] of bad) assert.equal(paint(name, value), undefined, `${name}: ${value}`)
  assert.deepEqual([readLook('midnight'), readLook({ skin: 'nope' })], [undefined, undefined])
})
