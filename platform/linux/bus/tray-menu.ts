import type { InterfaceDefinition, Variant } from 'dbus-native'
import type { MenuItem } from '../../desk.ts'

type Properties = [string, Variant][]
type Layout = [number, Properties, Variant[]]
type MakeVariant = new (signature: string, value: unknown) => Variant

interface Entry {
  readonly id: number
  readonly item: MenuItem
  readonly below: readonly Entry[]
}

/** The tray's menu as panels read it: every item has a number, and panels fetch, show and click by number. */
export function createTrayMenu({ Variant, changed }: { Variant: MakeVariant; changed: (revision: number) => void }) {
  let root: Entry = { id: 0, item: { items: [] }, below: [] }
  let entries = new Map([[0, root]])
  let replaced = new Map<number, Entry>()
  let revision = 1
  let last = 0

  return {
    set(items: readonly MenuItem[]) {
      // A menu that is open while it is replaced still shows the old items: a click there does what the person read.
      replaced = entries
      entries = new Map()
      root = { id: 0, item: { items }, below: enter(items) }
      entries.set(0, root)
      revision += 1
      changed(revision)
    },
    definition,
  }

  function enter(items: readonly MenuItem[] = []): Entry[] {
    return items.map((item) => {
      last += 1
      const entry = { id: last, item, below: enter(item.items) }
      entries.set(entry.id, entry)
      return entry
    })
  }

  function layout({ id, item, below }: Entry, depth: number): Layout {
    const children = depth === 0 ? [] : below.map((entry) => layout(entry, depth - 1))
    return [id, properties(item), children.map((child) => new Variant('(ia{sv}av)', child))]
  }

  function properties(item: MenuItem): Properties {
    const found: Properties = []
    const add = (name: string, signature: string, value: unknown) => found.push([name, new Variant(signature, value)])
    if (item.visible === false) add('visible', 'b', false)
    if (item.kind === 'separator') add('type', 's', 'separator')
    // One underline marks an access key, two stand for one.
    else add('label', 's', (item.label ?? '').replaceAll('_', '__'))
    if (item.enabled === false) add('enabled', 'b', false)
    if (item.icon && !item.icon.empty()) add('icon-data', 'ay', Buffer.from(item.icon.png()))
    if (item.items) add('children-display', 's', 'submenu')
    if (item.kind === 'checkbox' || item.kind === 'radio') {
      add('toggle-type', 's', item.kind === 'radio' ? 'radio' : 'checkmark')
      add('toggle-state', 'i', item.checked ? 1 : 0)
    }
    return found
  }

  function click(id: number, event: string) {
    if (event !== 'clicked') return
    const { item } = entries.get(id) ?? replaced.get(id) ?? {}
    if (item && item.enabled !== false) setImmediate(() => item.click?.())
  }

  function definition(): InterfaceDefinition {
    const propertiesOf = (id: number) => properties(entries.get(id)?.item ?? {})
    return {
      name: 'com.canonical.dbusmenu',
      methods: {
        GetLayout: {
          in: { parent: 'i', depth: 'i', names: 'as' },
          out: { revision: 'u', layout: '(ia{sv}av)' },
          handler: ({ parent, depth }) => ({ revision, layout: layout(entries.get(parent) ?? root, depth) }),
        },
        GetGroupProperties: {
          in: { ids: 'ai', names: 'as' },
          out: { properties: 'a(ia{sv})' },
          handler: ({ ids }) => (ids.length ? ids : [...entries.keys()]).map((id: number) => [id, propertiesOf(id)]),
        },
        GetProperty: {
          in: { id: 'i', name: 's' },
          out: { value: 'v' },
          handler: ({ id, name }) => propertiesOf(id).find(([known]) => known === name)?.[1] ?? new Variant('s', ''),
        },
        Event: {
          in: { id: 'i', event: 's', data: 'v', time: 'u' },
          handler: ({ id, event }) => click(id, event),
        },
        EventGroup: {
          in: { events: 'a(isvu)' },
          out: { unknown: 'ai' },
          handler: ({ events }) => {
            for (const [id, event] of events) click(id, event)
            return []
          },
        },
        AboutToShow: { in: { id: 'i' }, out: { stale: 'b' }, handler: () => false },
        AboutToShowGroup: {
          in: { ids: 'ai' },
          out: { stale: 'ai', unknown: 'ai' },
          handler: () => ({ stale: [], unknown: [] }),
        },
      },
      properties: {
        Version: { type: 'u', access: 'read', value: 3 },
        TextDirection: { type: 's', access: 'read', value: 'ltr' },
        Status: { type: 's', access: 'read', value: 'normal' },
        IconThemePath: { type: 'as', access: 'read', value: [] },
      },
      signals: {
        LayoutUpdated: { args: { revision: 'u', parent: 'i' } },
        ItemsPropertiesUpdated: { args: { updated: 'a(ia{sv})', removed: 'a(ias)' } },
      },
    }
  }
}
