import type { Bridge, Page } from '../../../platform/pages.ts'
import type { AppWindow, View, Windows } from '../../../platform/windows.ts'
import { recoverPage } from '../../app/main-window/page-recovery.ts'
import type { Clock } from '../../ground/clock.ts'
import { reasonOf } from '../../ground/steps.ts'

/** The rail's own page, in a view that is made when it is first shown and kept while it is hidden. */
export function createRailPage({
  windows,
  bridge,
  address,
  began,
  loaded,
  clock,
  log,
}: {
  windows: Pick<Windows, 'view'>
  bridge: Bridge
  /** Where this computer's server has the page now. */
  address: () => string
  /** A new document of it: whatever the last one had open is gone. */
  began: () => void
  loaded: () => void
  clock: Clock
  log: (line: string) => void
}) {
  let view: View | undefined
  /** What it shows, unless that failed to load. */
  let shows = ''

  const load = () => {
    const url = address()
    shows = url
    view?.page.load(url).catch((error) => log(`chrome rail: ${reasonOf(error)}`))
  }

  function make(): View {
    const made = windows.view({ bridge, seeThrough: true })
    const { page } = made
    page.opening(() => 'refuse')
    page.guard(({ url }) => url === address())
    page.on('navigated', began)
    page.on('finished', loaded)
    page.on('failed', ({ main }) => {
      // The error page in its place finishes loading too.
      if (main) shows = ''
    })
    page.on('gone', began)
    const hasMoved = (url: string) => url !== address()
    recoverPage(page, { isLeft: hasMoved, openPlace: load, clock, log: (line) => log(`chrome rail: ${line}`) })
    return made
  }

  return {
    page: (): Page | undefined => (view?.page.alive() ? view.page : undefined),
    send(channel: string, ...values: unknown[]) {
      if (view?.page.alive()) view.page.send(channel, ...values)
    },
    /** Loads it again if that failed before, or if its server has moved to another port since. */
    renew() {
      if (view && shows !== address()) load()
    },
    enter(window: AppWindow) {
      const isNew = !view
      view ??= make()
      window.attach(view)
      if (isNew) load()
    },
    leave(window: AppWindow) {
      if (view) window.detach(view)
    },
    enlarge(zoom: number) {
      if (view?.page.alive() && view.page.zoom() !== zoom) view.page.setZoom(zoom)
    },
    /** The page below has other colours now. */
    lookThrough: () => view?.lookThrough(),
    place: (box: Parameters<View['place']>[0]) => view?.place(box),
    close() {
      if (view?.page.alive()) view.destroy()
      view = undefined
    },
  }
}
