import type { AppWindow } from '../../../platform/windows.ts'
import { activeEnvironment, LOCAL_ID } from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'
import { type Companion, workspaceWindowTitle } from '../environments/window-title.ts'

/** Keeps the main window's title true: only this computer's own page may give the window another. */
export function createPlaceTitle({
  places,
  companion,
  cloudHome,
  mainWindow,
  t,
}: {
  places: SavedPlaces
  companion: () => Companion | undefined
  cloudHome: () => string | undefined
  mainWindow: () => AppWindow | undefined
  t: NativeText
}) {
  /** What the person reads while the place that they clicked opens. */
  let opening: string | undefined

  const text = () => opening ?? workspaceWindowTitle(places.current(), companion(), cloudHome(), t)
  const renew = () => mainWindow()?.setTitle(text())

  function openingText(id: string) {
    const name = id === LOCAL_ID ? t('place.local') : places.current().environments.find((one) => one.id === id)?.name
    return name ? t('native.splash.openingNamed', { name }) : t('native.splash.openingWorkspace')
  }

  return {
    /** For a new window. */
    text,
    /** The places changed, or the language. */
    renew,
    /** The person clicked this place; none, once it is open or they stay where they are. */
    clicked(id: string | undefined) {
      // This computer's own page can have named the window by then.
      const isNamed = mainWindow()?.title() !== opening
      opening = id && openingText(id)
      if (opening || !isNamed) renew()
    },
    install: (window: AppWindow) =>
      window.on('page-title', ({ refuse }) => {
        if (!companion() && !activeEnvironment(places.current())) return
        refuse()
        window.setTitle(text())
      }),
  }
}
