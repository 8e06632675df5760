import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { View, ViewOptions } from '../../../platform/windows.ts'
import { settle } from '../../../test/support/made-up-clock.ts'
import { createDesktopWorkspaceManager, type DesktopWorkspace } from './desktop-workspace.ts'

const bounds = { x: 0, y: 0, width: 500, height: 800 }
const at = (port: number) => `http://127.0.0.1:${port}/vnc.html#password=secret`
const leftPage = 'http://127.0.0.1:6080/vnc.html'

let desktop: ReturnType<typeof createMemoryShell>
let desktops: DesktopWorkspace
let views: View[]
let told: { contextId: string; status: string; interactive: boolean; code?: string }[]

const left = () => desktops.open({ contextId: 'left', url: at(6080), bounds })
const right = () => desktops.open({ contextId: 'right', url: at(6081), bounds })
const turns = async () => {
  for (let left = 12; left > 0; left -= 1) await settle()
}
/** What the page heard since the last time, in short. */
const heard = () =>
  told
    .splice(0)
    .map(({ contextId, status, interactive, code = '' }) =>
      [contextId, code || status, interactive && 'interactive'].filter(Boolean).join(' '),
    )
const modes = () =>
  views.filter(({ page }) => page.alive()).map(({ page }) => new URL(page.url()).searchParams.get('view_only'))

beforeEach(() => {
  desktop = createMemoryShell()
  views = []
  told = []
  const { windows } = desktop.shell
  const view = (options: ViewOptions) => {
    const made = windows.view(options)
    views.push(made)
    return made
  }
  const owner = windows.make({ title: 'App', box: { width: 1000, height: 800 } })
  desktops = createDesktopWorkspaceManager({
    owner,
    windows: { view },
    notify(state) {
      assert.doesNotMatch(JSON.stringify(state), /secret|127/)
      told.push(state)
    },
    partitionPrefix: 'vm',
  })
})

test('two desktops open to be watched, each in a session of its own, and show where the page has room for them', async () => {
  assert.deepEqual(await left(), { contextId: 'left', open: true, status: 'ready', interactive: false })
  await right()
  assert.deepEqual(heard(), ['left opening', 'left ready', 'right opening', 'right ready'])
  assert.deepEqual(modes(), ['true', 'true'])
  const pages = views.map(({ page }) => desktop.inside(page))
  assert.deepEqual(
    pages.map(({ options }) => options.partition),
    ['vm-1', 'vm-2'],
  )
  const [page] = pages
  assert.equal(await page?.ask('clipboard-read'), false)
  assert.equal(await page?.open(leftPage), undefined)
  await page?.follow('http://127.0.0.1:6081/')
  assert.equal(page?.frame.url().startsWith(leftPage), true)
  await page?.follow('http://127.0.0.1:6080/other')
  assert.equal(page?.frame.url(), 'http://127.0.0.1:6080/other')

  const [window] = desktop.shell.windows.all()
  const shown = () => (window ? desktop.seen.look(window).views.map(({ box, visible }) => [box.x, visible]) : [])
  assert.deepEqual(shown(), [
    [0, false],
    [0, false],
  ])
  const beside = { ...bounds, x: 500 }
  desktops.layout([
    { contextId: 'left', bounds, visible: true },
    { contextId: 'right', bounds: beside, visible: true },
  ])
  assert.deepEqual(shown(), [
    [0, true],
    [500, true],
  ])
})

test('a third desktop, one that is open already and whatever else can’t be, are refused and change nothing', async () => {
  await left()
  const refused: [unknown, string][] = [
    [undefined, 'Desktop workspace input is invalid'],
    [{ contextId: 'a b' }, 'The desktop workspace context is invalid'],
    [{ contextId: 'left' }, 'That desktop workspace slot is already open'],
    [{ contextId: 'b', url: 'https://desk.example/#secret' }, 'Local VM desktops must use a loopback address'],
    [{ contextId: 'b', url: `${leftPage}?a=1` }, 'That Local VM desktop is already open'],
    [{ contextId: 'b', url: at(6081) }, 'Desktop workspace bounds are invalid'],
  ]
  for (const [input, message] of refused) await assert.rejects(desktops.open(input), { message })
  await right()
  await assert.rejects(desktops.open({ contextId: 'c' }), {
    message: 'Only two Local VM desktops can be open together',
  })

  const row = { contextId: 'left', bounds }
  const layouts: [unknown, string][] = [
    [{}, 'Desktop workspace layout is invalid'],
    [[1], 'Desktop workspace layout is invalid'],
    [[row, row], 'Desktop workspace layout contains a duplicate slot'],
    [[{ ...row, contextId: 'c' }], 'That desktop workspace slot is not open'],
  ]
  for (const [items, message] of layouts) assert.throws(() => desktops.layout(items), { message })
  assert.equal(views.length, 2)
})

test('one desktop at most takes keys, and the last wish counts', async () => {
  await left()
  await right()
  await desktops.setInteractive('left')
  assert.deepEqual(modes(), ['false', 'true'])
  heard()
  await desktops.setInteractive('right')
  assert.deepEqual(modes(), ['true', 'false'])
  assert.deepEqual(heard(), ['left opening', 'left ready', 'right opening interactive', 'right ready interactive'])

  const release = desktop.web.hold(at(6081))
  const wishes = [desktops.setInteractive('left'), desktops.setInteractive(null), desktops.setInteractive('right')]
  await turns()
  assert.deepEqual(heard(), ['right opening'], 'nobody gets the keys before the other one has given them up')
  release()
  await Promise.all(wishes)
  assert.deepEqual(modes(), ['true', 'false'])
  await assert.rejects(desktops.setInteractive('c'), { message: 'That desktop workspace slot is not open' })
})

test('a wish for a desktop that was opened anew meanwhile gives the new one no keys', async () => {
  await left()
  await right()
  await desktops.setInteractive('left')
  const release = desktop.web.hold(at(6080))
  const before = desktops.setInteractive(null)
  const refused = assert.rejects(desktops.setInteractive('right'), {
    message: 'That desktop workspace slot is not open',
  })
  await turns()
  desktops.close('right')
  await right()
  release()
  await Promise.all([before, refused])
  assert.deepEqual(modes(), ['true', 'true'])
})

test('a desktop that fails ends, and with it whatever took keys there', async () => {
  desktop.web.fail(at(6081))
  await assert.rejects(right(), { message: 'The Local VM desktop did not load' })
  assert.deepEqual(heard(), ['right opening', 'right load-failed'])

  // Its page leads elsewhere by itself before it is complete, which is no failure.
  const release = desktop.web.hold(leftPage)
  const opening = left()
  await turns()
  const [, view] = views
  const gone = view && desktop.inside(view.page).follow('http://127.0.0.1:6080/session')
  release()
  await gone
  assert.equal((await opening).status, 'ready')

  await desktops.setInteractive('left')
  desktop.web.redirect('http://127.0.0.1:6080/session', 'https://elsewhere.example/')
  await assert.rejects(desktops.setInteractive(null), { message: 'The Local VM desktop did not load' })
  assert.deepEqual([heard().at(-1), modes()], ['left load-failed', []])

  desktop.web.reply(leftPage, () => new Response(''))
  await left()
  if (views[2]) desktop.inside(views[2].page).crash()
  assert.deepEqual([heard().at(-1), modes()], ['left renderer-gone', []])
})

test('a desktop that is closed while it loads is never ready', async () => {
  await right()
  const release = desktop.web.hold(leftPage)
  const opening = left()
  await turns()
  desktops.close('left')
  release()
  assert.deepEqual(await opening, { contextId: 'left', open: false, status: 'closed', interactive: false })
  assert.equal(heard().at(-1), 'left closed')
  assert.deepEqual(modes(), ['true'])
  assert.equal(desktops.close('left'), true)
  desktops.close(null)
  assert.deepEqual([heard(), modes()], [['right closed'], []])
})
