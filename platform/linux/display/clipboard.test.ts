import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Picture } from '../../pictures.ts'
import { createClipboard, type LinuxClipboard } from './clipboard.ts'
import { type Display, openDisplay } from './display.ts'
import { startScreen } from './test-screen.ts'

let screen: Awaited<ReturnType<typeof startScreen>>
let other: Display
let ours: LinuxClipboard
let theirs: LinuxClipboard

/** Two connections, as two apps have them. */
before(async () => {
  screen = await startScreen()
  other = await openDisplay({ log: console.error })
  ours = createClipboard({ display: screen.display })
  theirs = createClipboard({ display: other })
})
after(async () => {
  other.close()
  await screen.stop()
})

const large = 'Größe '.repeat(300_000)

test('texts go to other apps and come from them, large ones in pieces', async () => {
  assert.equal(await ours.readText(), '')
  for (const text of ['Zwölf\nBoxkämpfer', '', large]) {
    await ours.writeText(text)
    assert.ok((await theirs.readText()) === text, `${text.length} characters`)
    assert.ok((await ours.readText()) === text, `${text.length} characters`)
  }
  assert.deepEqual(await theirs.formats(), ['text/plain'])
  await theirs.writeText('theirs')
  assert.equal(await ours.readText(), 'theirs')
})

test('a picture is offered as a PNG and not as text', async () => {
  await ours.writePicture({ png: () => Buffer.from('PNG') } as unknown as Picture)
  assert.deepEqual(await theirs.formats(), ['image/png'])
  assert.equal(await theirs.readText(), '')
})

test('an owner that never answers is given up on', async () => {
  const { X, root, atoms } = other
  const silent = X.AllocID()
  X.CreateWindow(silent, root, 0, 0, 1, 1, 0, 0, 0, 0, {})
  X.SetSelectionOwner(silent, atoms.CLIPBOARD, 0)
  await X.sync()
  assert.equal(await ours.readText(), '')
})

test('a clipboard manager takes over what was copied', async () => {
  const { X, root, atoms } = other
  const manager = X.AllocID()
  X.CreateWindow(manager, root, 0, 0, 1, 1, 0, 0, 0, 0, {})
  X.SetSelectionOwner(manager, atoms.CLIPBOARD_MANAGER, 0)
  other.on(manager, async ({ name, requestor, selection, target, property, time }) => {
    if (name !== 'SelectionRequest' || target !== atoms.SAVE_TARGETS) return
    await theirs.writeText(await theirs.readText())
    X.SendEvent(requestor, 0, 0, { name: 'SelectionNotify', requestor, selection, target, property, time })
  })
  await ours.writeText('kept')
  await ours.handOver()
  assert.equal(await theirs.readText(), 'kept')
  assert.equal(await ours.readText(), 'kept')
})
