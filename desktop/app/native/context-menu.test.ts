import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { MenuItem } from '../../../platform/desk.ts'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import type { ContextMenu } from '../../../platform/pages.ts'
import { settle } from '../../../test/support/made-up-clock.ts'
import { createNativeText } from '../../ground/words/native-text.ts'
import { installContextMenu } from './context-menu.ts'

const SITE = 'http://127.0.0.1:8799'
const can = {
  ...{ undo: false, redo: false, cut: false, copy: true, paste: true },
  ...{ pasteAndMatchStyle: true, delete: false, selectAll: true },
}
const EDIT = ['Undo', 'Redo', '-', 'Cut', 'Copy', 'Paste', 'Paste and Match Style', '-', 'Select All']
const PLAIN = ['Copy', 'Select All', '-', 'Reload']

function start(platform: NodeJS.Platform = 'darwin') {
  const { shell, seen, person, inside } = createMemoryShell()
  const window = shell.windows.make({ title: '', box: { width: 800, height: 600 } })
  const asked: string[][] = []
  const way: MenuItem[] = []
  installContextMenu(window, {
    desk: shell.desk,
    profile: shell.profiles.get(),
    downloads: { start: (_page, ...what) => asked.push(what) > 0 },
    platform,
    wayHome: () => way,
    t: createNativeText({ saved: 'en' }).t,
    log: assert.fail,
  })
  const click = (spot: Partial<ContextMenu>) => person.rightClick(window.page, spot)
  /** The menu that a right click opens, closed again. */
  const menu = async (spot: Partial<ContextMenu>) => {
    click(spot)
    const rows = await until('a menu', () => seen.menu)
    await person.choose()
    return rows
  }
  const labels = async (spot: Partial<ContextMenu>) => (await menu(spot)).map(({ label }) => label ?? '-')
  const choose = async (spot: Partial<ContextMenu>, row: string) => {
    click(spot)
    await person.choose(row)
  }
  return { shell, seen, asked, way, page: inside(window.page), click, menu, labels, choose }
}

test('each spot has its own menu, and none is empty', async () => {
  const { seen, way, click, labels } = start()
  const link = (path: string) => ({ link: path.startsWith('/') ? SITE + path : path })
  const [copy, save, open] = ['Copy Link', 'Save Link As…', 'Open in Default App']
  const spots: [Partial<ContextMenu>, string[]][] = [
    [{}, PLAIN],
    [{ selection: 'text' }, EDIT],
    [{ editable: true }, EDIT],
    [{ misspelled: 'teh', suggestions: ['1', '2', '3', '4', '5', '6'] }, ['1', '2', '3', '4', '5', '-', ...EDIT]],
    [{ media: 'image', hasPicture: true, source: `${SITE}/a` }, ['Copy Image', 'Save Image As…', open]],
    [{ media: 'image', hasPicture: true }, ['Copy Image']],
    [{ media: 'video', source: `${SITE}/a` }, ['Save Video As…', open]],
    [{ media: 'audio', source: `blob:${SITE}/1` }, ['Save Audio As…', open]],
    [{ media: 'video', source: 'file:///etc/passwd' }, PLAIN],
    [link('/files/report.pdf'), [copy, save, '-', ...EDIT]],
    [link('/files/CLIP.MOV'), [copy, save, open, '-', ...EDIT]],
    [link('/api/threads/t/messages/m/file'), [copy, save, '-', ...EDIT]],
    [link('/api/threads/t/messages/m/file?media=1'), [copy, save, open, '-', ...EDIT]],
    [link('/api/attachments/%E0%A4%A'), [copy, save, '-', ...EDIT]],
    ...['/page?x=a.png', '/index.html', '/%E0%A4%A.png', 'marlzelk://bot/abc.def', 'mailto:a@b.cd'].map(
      (path): [Partial<ContextMenu>, string[]] => [link(path), [copy, '-', ...EDIT]],
    ),
  ]
  for (const [spot, expected] of spots) assert.deepEqual(await labels({ can, ...spot }), expected, JSON.stringify(spot))
  const ofGame = { can, refused: true, insists: true }
  click(ofGame)
  await settle()
  assert.equal(seen.menu, undefined)
  way.push({ label: 'Open this computer' })
  for (const spot of [{ can }, ofGame]) assert.deepEqual(await labels(spot), [...PLAIN, '-', 'Open this computer'])
  const field = { can, editable: true }
  assert.deepEqual(await labels(field), EDIT)
  assert.deepEqual(await labels({ ...field, insists: true }), [...EDIT, '-', 'Open this computer'])
})

test('its rows do what they say', async () => {
  const { seen, asked, page, choose } = start()
  const picture = { media: 'image', hasPicture: true, source: `${SITE}/a.png` } as const
  await choose(picture, 'Save Image As…')
  await choose(picture, 'Open in Default App')
  assert.deepEqual(asked, [
    [picture.source, 'save'],
    [picture.source, 'open'],
  ])
  await choose(picture, 'Copy Image')
  assert.equal(typeof seen.clipboard, 'object')
  await choose({ link: `${SITE}/there` }, 'Copy Link')
  assert.equal(seen.clipboard, `${SITE}/there`)
  await choose({ misspelled: 'teh', suggestions: ['the'] }, 'the')
  assert.deepEqual(page.edits, [{ word: 'the' }])
})

test('text fields have a switch for spell checking, but not on macOS', async () => {
  const { shell, menu, choose, labels } = start('linux')
  const last = async () => (await menu({ editable: true })).at(-1)
  assert.equal((await last())?.checked, true)
  await choose({ editable: true }, 'Check Spelling')
  assert.deepEqual([(await last())?.checked, shell.profiles.get().spellcheck()], [false, false])
  await choose({ editable: true }, 'Check Spelling')
  assert.equal((await last())?.checked, true)
  assert.equal((await labels({ selection: 'text' })).at(-1), 'Select All')
})
