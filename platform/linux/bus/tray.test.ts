import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Picture } from '../../pictures.ts'
import { createPictures } from '../pictures/pictures.ts'
import { startOwnBus, until } from './own-bus.ts'
import { createTrays } from './tray.ts'

const pictures = createPictures({ encodeJpeg: async () => new Uint8Array(), drawSmall: async () => new Uint8Array() })
const icon = (side: number): Picture =>
  pictures.fromPixels(Buffer.from('01020304'.repeat(side * side), 'hex'), { width: side, height: side })
const itemFace = 'org.kde.StatusNotifierItem'
const menuFace = 'com.canonical.dbusmenu'

test('a panel shows the icon, clicks it, and reads and clicks its menu', async (t) => {
  const own = await startOwnBus(t)
  const trays = createTrays({ bus: own.connect(), id: 'app', title: 'App' })
  // At login the app can be there before the panel.
  const tray = await trays.addTray(icon(20), 'Hello')
  assert.ok(tray)

  assert.equal(await tray.isSeen(), false)

  const registered: string[] = []
  const startPanel = () =>
    own.serve('org.kde.StatusNotifierWatcher', {
      '/StatusNotifierWatcher': {
        name: 'org.kde.StatusNotifierWatcher',
        methods: {
          RegisterStatusNotifierItem: { in: { name: 's' }, handler: ({ name }) => void registered.push(name) },
        },
        properties: { IsStatusNotifierHostRegistered: { type: 'b', access: 'read', get: () => true } },
      },
    })
  let panel = await startPanel()
  const service = await until(() => registered[0])
  assert.equal(await tray.isSeen(), true)
  const item = { service, path: '/StatusNotifierItem', face: itemFace }
  const menu = { service, path: '/StatusNotifierItem/menu', face: menuFace }

  const host = own.connect()
  const sizes = ((await host.property(item, 'IconPixmap')) as [number, number, Buffer][]).map(([width]) => width)
  assert.deepEqual(sizes, [16, 20])
  const [, , pixels] = ((await host.property(item, 'IconPixmap')) as [number, number, Buffer][])[1] ?? []
  assert.equal(pixels?.subarray(0, 4).toString('hex'), '04010203')
  assert.deepEqual(await host.property(item, 'ToolTip'), ['', [], 'Hello', ''])
  assert.equal(await host.property(item, 'Menu'), menu.path)
  // Whatever a program asks without saying what, it ends nothing.
  await assert.rejects(host.call({ ...item, face: 'org.freedesktop.DBus.Properties' }, 'Get', '', [], 100))

  let clicks = 0
  tray.onClick(() => {
    clicks += 1
  })
  await host.call(item, 'Activate', 'ii', [1, 2])
  await host.call(item, 'Activate', 'ii', [1, 2])
  assert.equal(clicks, 2)

  const chosen: string[] = []
  const updates: unknown[] = []
  host.hear(menu, 'LayoutUpdated', ([revision]) => updates.push(revision))
  await host.call(menu, 'AboutToShow', 'i', [0])
  const entry = (label: string) => ({ label, click: () => void chosen.push(label) })
  tray.setMenu([
    entry('Open_it'),
    { kind: 'separator' },
    { ...entry('Off'), enabled: false },
    { label: 'More', items: [{ ...entry('Tick'), kind: 'checkbox', checked: true, icon: icon(4) }] },
    { ...entry('Secret'), visible: false },
  ])
  await until(() => updates.length === 1)
  type Layout = [number, Record<string, unknown>, Layout[]]
  const read = async () => ((await host.call(menu, 'GetLayout', 'iias', [0, -1, []]))[1] as Layout)[2]
  const [open, line, off, more, secret] = await read()
  assert.ok(open && line && off && more && secret)
  assert.deepEqual(open[1], { label: 'Open__it' })
  assert.deepEqual(line[1], { type: 'separator' })
  assert.deepEqual([off[1].enabled, secret[1].visible], [false, false])
  assert.equal(more[1]['children-display'], 'submenu')
  const [tick] = more[2]
  assert.ok(tick)
  assert.deepEqual([tick[1]['toggle-type'], tick[1]['toggle-state']], ['checkmark', 1])
  assert.equal(pictures.read(tick[1]['icon-data'] as Buffer).size().width, 4)

  const click = (id: number) => host.call(menu, 'Event', 'isvu', [id, 'clicked', ['s', ''], 0])
  await click(tick[0])
  await click(off[0])
  tray.setMenu([entry('Next')])
  await click(open[0])
  const [next] = await read()
  assert.ok(next)
  await click(next[0])
  await until(() => chosen.length === 3)
  assert.deepEqual(chosen, ['Tick', 'Open_it', 'Next'], 'an open menu keeps its meaning while it is replaced')

  await panel.stop()
  panel = await startPanel()
  assert.equal(await until(() => registered[1]), service, 'a new panel gets it too')

  tray.remove()
  assert.equal(tray.alive(), false)
  while (await host.taken(service)) await host.taken(service)
  assert.ok(await trays.addTray(icon(4), ''))
})
