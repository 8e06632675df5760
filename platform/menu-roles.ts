import type { MenuRole } from './desk.ts'
import type { EditAction, Page } from './pages.ts'
import type { AppWindow } from './windows.ts'

/** What a role acts on: the page that had the keyboard, and its window. */
export interface Focused {
  readonly page: Page
  readonly window: AppWindow | undefined
}

const zoomSteps = [0.25, 0.33, 0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5]

/** Carries out the menu items that the layer itself knows how to do. */
export function createRoles({
  quit,
  toggleTools,
}: {
  quit: () => void
  toggleTools: (page: Page) => void
}): (role: MenuRole, on: Focused) => void {
  const edit =
    (action: EditAction) =>
    ({ page }: Focused) =>
      page.edit(action)
  const zoomTo = (page: Page, factor: number | undefined) => factor && page.setZoom(factor)
  const toggle =
    (state: 'maximised' | 'full-screen', is: 'maximised' | 'fullScreen') =>
    ({ window }: Focused) =>
      window?.set(window.state()[is] ? 'normal' : state)

  const deeds: { readonly [Role in MenuRole]?: (on: Focused) => void } = {
    undo: edit('undo'),
    redo: edit('redo'),
    cut: edit('cut'),
    copy: edit('copy'),
    paste: edit('paste'),
    pasteAndMatchStyle: edit('pasteAndMatchStyle'),
    delete: edit('delete'),
    selectAll: edit('selectAll'),
    reload: ({ page }) => page.reload(),
    forceReload: ({ page }) => page.reload('past-cache'),
    toggleDevTools: ({ page }) => toggleTools(page),
    resetZoom: ({ page }) => page.setZoom(1),
    zoomIn: ({ page }) =>
      zoomTo(
        page,
        zoomSteps.find((step) => step > page.zoom() + 0.01),
      ),
    zoomOut: ({ page }) =>
      zoomTo(
        page,
        zoomSteps.findLast((step) => step < page.zoom() - 0.01),
      ),
    togglefullscreen: toggle('full-screen', 'fullScreen'),
    zoom: toggle('maximised', 'maximised'),
    minimize: ({ window }) => window?.set('minimised'),
    close: ({ window }) => window?.close(),
    quit,
  }

  return (role, on) => {
    const gone = !on.page.alive() || on.window?.alive() === false
    if (!gone || role === 'quit') deeds[role]?.(on)
  }
}
