import type { Hub } from '../../../platform/hub.ts'
import { guard, isExactlyTrue } from '../../pages/senders/local-origin.ts'
import type { PageClasses } from '../../pages/senders/page-classes.ts'
import type { HomeWindow } from './home-window.ts'
import type { createScreenButtons } from './screen-buttons.ts'

/** What this computer's screen, and the page of the person's home, may ask of the window. */
export function installHomeChannels({
  hub,
  pages: { screenPage, homePage, cloudPageAsking, activePageOrigin },
  home,
  buttons,
  repairLocal,
}: {
  hub: Hub
  pages: Pick<PageClasses, 'screenPage' | 'homePage' | 'cloudPageAsking' | 'activePageOrigin'>
  home: Pick<HomeWindow, 'view' | 'retry' | 'shown'>
  buttons: ReturnType<typeof createScreenButtons>
  /** Signs the window in again at this computer's own server. */
  repairLocal: () => Promise<void>
}) {
  type Rule = typeof screenPage
  const serve = (channel: string, allows: Rule, run: (...values: unknown[]) => unknown) =>
    hub.answer(
      channel,
      guard(allows, `${channel} is only available in this app's window`, (_, ...values) => run(...values)),
    )
  /** Once the sign-in has ended, no session lists the person's Clouds: the one on screen is known by having been opened. */
  const isOwnCloudShown: Rule = (from) => {
    const shown = home.shown()
    return shown !== undefined && shown.kind !== 'team' && activePageOrigin(from) === shown.origin
  }
  const maySignIn: Rule = (from) => screenPage(from) || cloudPageAsking(from) === 'cloud' || isOwnCloudShown(from)

  serve('home:state', screenPage, home.view)
  serve('home:retry', screenPage, (pressed) => home.retry({ pressed: pressed === true }))
  serve('home:remove', screenPage, buttons.remove)
  serve('home:sign-in', maySignIn, buttons.signIn)
  serve('home:repair', screenPage, repairLocal)
  hub.answerNow('home:page', (from) => isExactlyTrue(() => homePage(from)))
}
