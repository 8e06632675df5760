import type { Desk } from '../../../platform/desk.ts'
import type { Page } from '../../../platform/pages.ts'
import { externalLinkUrl } from '../../pages/files/external-link.ts'
import { SERVER_LOG_LINK } from './error-pages.ts'

/** A page of the window never opens another one: its links go to the person's browser, when they may go anywhere. */
export function openLinksOutside(page: Page, { desk, logsFolder }: { desk: Desk; logsFolder: string }) {
  page.opening(({ url, frame }) => {
    // Only the app's own error page, which no server sent, may open a folder.
    if (url !== SERVER_LOG_LINK) openOutside(url)
    else if (frame.main && frame.url().startsWith('data:')) void desk.openPath(logsFolder)
    return 'refuse'
  })

  function openOutside(url: string) {
    let address: string
    try {
      address = externalLinkUrl(url)
    } catch {
      return // Nothing that the system should open for a page.
    }
    desk.openLink(address).catch(() => console.warn('The external web link could not be opened'))
  }
}
