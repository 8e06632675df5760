import type { Sender } from '../../../platform/hub.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { PageClasses } from '../../pages/senders/page-classes.ts'

interface Needs {
  readonly pages: Pick<PageClasses, 'homePage' | 'cloudPageAsking' | 'ownCloudPage' | 'activePageOrigin'>
  /** The saved place on screen; none for this computer. */
  readonly place: () => RemoteEntry | undefined
  readonly ownHome: {
    /** Of the server on which the person's bots live. */
    origin(): string | undefined
    /** Whether a server is the person's alone, by its own word. */
    owns(place: RemoteEntry): boolean
  }
}

/** Which of the window's pages may know who is signed in. */
export function createAccountPages({ pages, place, ownHome }: Needs) {
  function serverAsking(from: Sender): RemoteEntry | undefined {
    const shown = place()
    return shown && shown.origin === pages.activePageOrigin(from) ? shown : undefined
  }
  const isHomeServer = (from: Sender) => {
    const home = ownHome.origin()
    return home !== undefined && serverAsking(from)?.origin === home
  }
  /** Those of the person's own places and of their teams', which can also ask for the accounts' sheet. */
  const isPlacePage = (from: Sender) =>
    pages.homePage(from) || Boolean(pages.cloudPageAsking(from) ?? pages.ownCloudPage(from)) || isHomeServer(from)

  return {
    isPlacePage,
    mayKnow(from: Sender) {
      const server = serverAsking(from)
      return isPlacePage(from) || (server !== undefined && ownHome.owns(server))
    },
  }
}
