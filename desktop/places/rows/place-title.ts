import type { AppWindow } from '../../../platform/windows.ts'
import { activeEnvironment } from '../../ground/saved-places/environments.ts'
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
  const text = () => workspaceWindowTitle(places.current(), companion(), cloudHome(), t)

  return {
    /** For a new window. */
    text,
    /** The places changed, or the language. */
    renew: () => mainWindow()?.setTitle(text()),
    install: (window: AppWindow) =>
      window.on('page-title', ({ refuse }) => {
        if (!companion() && !activeEnvironment(places.current())) return
        refuse()
        window.setTitle(text())
      }),
  }
}
