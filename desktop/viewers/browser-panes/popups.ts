import type { Opening, OpeningAnswer, Page } from '../../../platform/pages.ts'
import type { Clock } from '../../ground/clock.ts'
import type { Tab } from './browsers.ts'
import { GESTURE_MS, type Tabs } from './tabs.ts'

/**
 * Windows that a tab's page opens. One that the person asked for, such as another site's sign-in, gets a window of its own,
 * where they see whose page it is. All else is one more tab of the bot's.
 */
export function createPopups({ tabs, clock }: { tabs: Tabs; clock: Clock }) {
  return function watch(opener: Tab) {
    opener.page.opening((request) => answer(opener, request))
  }

  function answer(opener: Tab, { url }: Opening): OpeningAnswer {
    if (tabs.refusal(opener.browser)) return 'refuse'
    const apart = isPersons(opener, url)
    if (apart && opener.popup?.window?.alive()) {
      opener.popup.window.focus()
      return 'refuse'
    }
    return (page) => take(opener, page, apart)
  }

  /** The page's first document waits for this. */
  async function take(opener: Tab, adopt: Page, apart: boolean) {
    const tab = tabs.make(opener.browser, { adopt, opener, apart })
    if (apart) opener.popup = tab
    try {
      await tabs.prepare(tab)
      tabs.tell(tab)
    } catch {
      tabs.remove(tab)
    }
  }

  function isPersons({ wanted, personAt, botInputAt, inFlight }: Tab, url: string): boolean {
    const now = clock.now()
    const isTheirWish = wanted?.gesture && wanted.url === url && now - wanted.at < GESTURE_MS
    return Boolean(isTheirWish) && now - personAt < GESTURE_MS && inFlight === 0 && now - botInputAt >= GESTURE_MS
  }
}
