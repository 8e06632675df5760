import type { DefinedInterface, InterfaceDefinition, MessageBus } from 'dbus-native'
import type { MenuItem, Tray } from '../../desk.ts'
import { createEmitter } from '../../emitter.ts'
import type { Picture } from '../../pictures.ts'
import { type Bus, daemon, type Peer } from './bus.ts'
import { createTrayMenu } from './tray-menu.ts'

const watcher: Peer = {
  service: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  face: 'org.kde.StatusNotifierWatcher',
}
const itemPath = '/StatusNotifierItem'
const menuPath = `${itemPath}/menu`
const panelSizes = [16, 22, 24, 32, 48, 64]

/** Puts the app's icon into the desktop's panel. Panels show one icon of a program, so there is one at a time. */
export function createTrays({ bus, id, title }: { bus: Bus; id: string; title: string }) {
  let made = 0
  let standing = false

  return { addTray }

  async function addTray(icon: Picture, tooltip: string): Promise<Tray | undefined> {
    // The bus holds this name itself. A panel may still be to come: at login the app can be there first.
    if (standing || !(await bus.taken('org.freedesktop.DBus'))) return undefined
    const { defineInterface, Variant } = (await import('dbus-native')).default
    if (standing) return undefined
    standing = true
    made += 1

    const name = `org.kde.StatusNotifierItem-${process.pid}-${made}`
    const events = createEmitter<{ click: undefined }>()
    const menu = createTrayMenu({
      Variant,
      changed: (revision) => tell(menuFace, 'LayoutUpdated', revision, 0),
    })
    const menuFace = defineInterface(menu.definition())
    const itemFace = defineInterface(item())
    let alive = true
    let onBus: MessageBus | undefined

    const offs = [
      bus.connected((connection) => {
        onBus = connection
        connection.exportInterface(itemFace.impl, itemPath, itemFace.descriptor)
        connection.exportInterface(menuFace.impl, menuPath, menuFace.descriptor)
        connection.requestName(name, 0, () => {})
        register()
      }),
      bus.hear(daemon, 'NameOwnerChanged', ([changed, , owner]) => {
        if (changed === watcher.service && owner) register()
      }),
    ]

    return {
      alive: () => alive,
      // The watcher can be there without a panel that draws anything.
      isSeen: async () =>
        alive && (await bus.property(watcher, 'IsStatusNotifierHostRegistered').catch(() => false)) === true,
      setTooltip(text) {
        tooltip = text
        tell(itemFace, 'NewToolTip')
      },
      setTitle() {},
      setMenu: (items: readonly MenuItem[]) => menu.set(items),
      onClick: (run) => events.on('click', run),
      remove() {
        if (!alive) return
        alive = false
        standing = false
        for (const off of offs) off()
        onBus?.releaseName(name, () => {})
        onBus?.unexportInterface(itemPath)
        onBus?.unexportInterface(menuPath)
      },
    }

    function register() {
      bus.call(watcher, 'RegisterStatusNotifierItem', 's', [name]).catch(() => {})
    }

    function tell(face: DefinedInterface, signal: string, ...values: unknown[]) {
      if (alive) face.emit[signal]?.(...values)
    }

    function item(): InterfaceDefinition {
      const click = { in: { x: 'i', y: 'i' }, handler: () => events.emit('click', undefined) }
      const read = (type: string, get: () => unknown) => ({ type, access: 'read' as const, get })
      return {
        name: 'org.kde.StatusNotifierItem',
        methods: {
          Activate: click,
          SecondaryActivate: click,
          ContextMenu: { in: { x: 'i', y: 'i' }, handler: () => undefined },
          Scroll: { in: { delta: 'i', orientation: 's' }, handler: () => undefined },
        },
        properties: {
          Category: read('s', () => 'ApplicationStatus'),
          Id: read('s', () => id),
          Title: read('s', () => title),
          Status: read('s', () => 'Active'),
          WindowId: read('i', () => 0),
          IconName: read('s', () => ''),
          IconPixmap: read('a(iiay)', () => pixmaps(icon)),
          ToolTip: read('(sa(iiay)ss)', () => ['', [], tooltip, '']),
          ItemIsMenu: read('b', () => false),
          Menu: read('o', () => menuPath),
        },
        signals: { NewIcon: {}, NewToolTip: {}, NewStatus: { args: { status: 's' } } },
      }
    }
  }
}

/** The icon in the sizes that panels use, each as width, height and rows of alpha, red, green and blue. */
function pixmaps(icon: Picture): [number, number, Buffer][] {
  if (icon.empty()) return []
  const { width, height } = icon.size()
  const largest = Math.max(width, height)
  const smaller = panelSizes.filter((size) => size < largest)
  return [...smaller, Math.min(largest, 128)].map((size) => {
    const scale = size / largest
    const sized = icon.resize({ width: Math.round(width * scale), height: Math.round(height * scale) })
    const pixels = Buffer.from(sized.pixels())
    // From red, green, blue, alpha: each pixel's last byte comes first.
    for (let at = 0; at < pixels.length; at += 4) pixels.writeUInt32BE(rotate(pixels.readUInt32BE(at)), at)
    return [sized.size().width, sized.size().height, pixels]
  })
}

const rotate = (rgba: number) => ((rgba >>> 8) | (rgba << 24)) >>> 0
