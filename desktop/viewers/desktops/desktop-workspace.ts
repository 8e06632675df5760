import type { AppWindow, View, Windows } from '../../../platform/windows.ts'
import { isRecord } from '../../ground/forms.ts'
import { createTurns } from '../../ground/turns.ts'
import { normalizeDesktopWorkspaceBounds } from '../bounds.ts'
import { letGoOfKeys } from './let-go-of-keys.ts'
import { loadInPane, REPLACED } from './load-in-pane.ts'
import { sameDesktopViewerOrigin } from './viewer-address.ts'
import { desktopWorkspaceIdentity, desktopWorkspaceUrl } from './workspace-address.ts'

const MAX_WORKSPACE_VIEWS = 2

/** What the page hears of a pane: never where its desktop is. */
interface PaneState {
  readonly contextId: string
  readonly open: boolean
  readonly status: 'opening' | 'ready' | 'error' | 'closed'
  readonly interactive: boolean
  readonly code?: 'load-failed' | 'renderer-gone'
}

interface Pane {
  readonly contextId: string
  readonly view: View
  readonly identity: string
  /** What it was last told to show. */
  address: string
  interactive: boolean
  /** The last word on it, once it has ended. */
  final?: PaneState
}

function desktopWorkspaceContextId(value: unknown): string {
  if (typeof value !== 'string' || !/^[\w:-]{1,120}$/.test(value))
    throw new Error('The desktop workspace context is invalid')
  return value
}

/**
 * The desktops of two virtual machines of this computer, side by side over the window's page. One of them at most takes the
 * person's keys and clicks: a change of that loads each page anew, the one that gives them up first.
 */
export function createDesktopWorkspaceManager({
  owner,
  windows,
  notify,
  partitionPrefix,
}: {
  owner: AppWindow
  windows: Pick<Windows, 'view'>
  notify: (state: PaneState) => void
  partitionPrefix: string
}) {
  const panes = new Map<string, Pane>()
  let partitions = 0
  const { inTurn } = createTurns()

  return {
    /** Answers once it has loaded, out of sight: `layout` shows it. */
    async open(input: unknown): Promise<PaneState> {
      if (!isRecord(input)) throw new Error('Desktop workspace input is invalid')
      const contextId = desktopWorkspaceContextId(input.contextId)
      if (panes.has(contextId)) throw new Error('That desktop workspace slot is already open')
      if (panes.size >= MAX_WORKSPACE_VIEWS) throw new Error('Only two Local VM desktops can be open together')
      const url = desktopWorkspaceUrl(input.url)
      const identity = desktopWorkspaceIdentity(url)
      if ([...panes.values()].some((pane) => pane.identity === identity))
        throw new Error('That Local VM desktop is already open')
      const bounds = normalizeDesktopWorkspaceBounds(input.bounds, owner.box())

      partitions += 1
      const view = windows.view({ partition: `${partitionPrefix}-${partitions}` })
      const pane: Pane = { contextId, view, identity, address: url.href, interactive: false }
      panes.set(contextId, pane)
      follow(pane, url.origin)
      view.place(bounds)
      view.show(false)
      owner.attach(view)
      await load(pane, () => url)
      return pane.final ?? state(pane, 'ready')
    },

    layout(items: unknown): true {
      if (!Array.isArray(items) || items.length > MAX_WORKSPACE_VIEWS)
        throw new Error('Desktop workspace layout is invalid')
      const named = new Set<string>()
      for (const item of items) {
        if (!isRecord(item)) throw new Error('Desktop workspace layout is invalid')
        const contextId = desktopWorkspaceContextId(item.contextId)
        if (named.has(contextId)) throw new Error('Desktop workspace layout contains a duplicate slot')
        named.add(contextId)
        const { view } = openPane(contextId)
        view.place(normalizeDesktopWorkspaceBounds(item.bounds, owner.box()))
        view.show(item.visible === true)
      }
      return true
    },

    /** Which pane is meant counts as it is asked; the change itself waits for those before it. */
    async setInteractive(contextId: unknown): Promise<true> {
      const target = isNone(contextId) ? undefined : openPane(desktopWorkspaceContextId(contextId))
      await inTurn(() => hand(target))
      return true
    },

    close(contextId: unknown): true {
      if (isNone(contextId)) closeAll()
      else {
        const pane = panes.get(desktopWorkspaceContextId(contextId))
        if (pane) end(pane, 'closed')
      }
      return true
    },

    closeAll,
  }

  function openPane(contextId: string): Pane {
    const pane = panes.get(contextId)
    if (!pane) throw new Error('That desktop workspace slot is not open')
    return pane
  }

  function closeAll() {
    for (const pane of [...panes.values()]) end(pane, 'closed')
  }

  function follow(pane: Pane, origin: string) {
    const { page } = pane.view
    page.guard(({ url }) => sameDesktopViewerOrigin(url, origin))
    page.on('failed', ({ main, code }) => {
      if (main && code !== REPLACED) end(pane, 'error', 'load-failed')
    })
    page.on('gone', () => end(pane, 'error', 'renderer-gone'))
    letGoOfKeys(page)
  }

  async function hand(target: Pane | undefined) {
    if (target && openPane(target.contextId) !== target) throw new Error('That desktop workspace slot is not open')
    for (const pane of [...panes.values()])
      if (pane.interactive && pane !== target && !pane.final) await loadFor(pane, false)
    if (target && !target.interactive) await loadFor(target, true)
  }

  function loadFor(pane: Pane, interactive: boolean) {
    return load(pane, () => {
      const url = desktopWorkspaceUrl(pane.view.page.url() || pane.address, interactive)
      pane.interactive = interactive
      return url
    })
  }

  /** One that doesn't load ends: what it showed before could go on taking keys. */
  async function load(pane: Pane, address: () => URL) {
    try {
      pane.address = address().href
      notify(state(pane, 'opening'))
      await loadInPane(pane.view.page, pane.address)
    } catch {
      end(pane, 'error', 'load-failed')
    }
    if (pane.final?.status === 'error') throw new Error('The Local VM desktop did not load')
    if (!pane.final) notify(state(pane, 'ready'))
  }

  function end(pane: Pane, status: 'error' | 'closed', code?: PaneState['code']) {
    if (pane.final) return
    pane.final = { ...state(pane, status), ...(code && { code }) }
    panes.delete(pane.contextId)
    pane.view.destroy()
    notify(pane.final)
  }
}
export type DesktopWorkspace = ReturnType<typeof createDesktopWorkspaceManager>

const isNone = (contextId: unknown) => contextId === undefined || contextId === null

const state = ({ contextId, interactive }: Pane, status: PaneState['status']): PaneState => ({
  contextId,
  open: status !== 'closed',
  status,
  interactive,
})
