import type { Hub, Sender } from '../../../platform/hub.ts'
import { isExactlyTrue } from '../../pages/senders/local-origin.ts'
import type { PageClasses } from '../../pages/senders/page-classes.ts'
import type { HomeWindow } from './home-window.ts'
import type { createNewerPage } from './newer-page.ts'
import type { createPageOperation } from './page-operation.ts'
import type { createScreenButtons } from './screen-buttons.ts'

interface Row {
  readonly channel: string
  readonly mayAsk: (from: Sender) => boolean
  readonly answer: (value: unknown) => unknown
}

/** What this computer's screen, and the page of the person's home, may ask of the window. */
export function installHomeChannels({
  hub,
  pages: { screenPage, homePage, cloudPageAsking, activePageOrigin },
  home,
  newer,
  buttons,
  operation,
  repairLocal,
}: {
  hub: Pick<Hub, 'answer' | 'answerNow'>
  pages: Pick<PageClasses, 'screenPage' | 'homePage' | 'cloudPageAsking' | 'activePageOrigin'>
  home: Pick<HomeWindow, 'view' | 'retry' | 'shown' | 'repair'>
  newer: Pick<ReturnType<typeof createNewerPage>, 'isUpdate'>
  buttons: ReturnType<typeof createScreenButtons>
  operation: ReturnType<typeof createPageOperation>
  /** Signs the window in again at this computer's own server. */
  repairLocal: () => Promise<void>
}) {
  const isOwnShown = () => home.shown()?.kind !== 'team'
  /** Once the sign-in has ended, no session lists the person's Clouds: the one on screen is known by having been opened. */
  const isOwnCloudShown = (from: Sender) => {
    const shown = home.shown()
    return shown !== undefined && isOwnShown() && activePageOrigin(from) === shown.origin
  }
  const maySignIn = (from: Sender) => screenPage(from) || cloudPageAsking(from) === 'cloud' || isOwnCloudShown(from)

  /** Of rows with one channel, the first whose page asks answers. */
  const rows: readonly Row[] = [
    { channel: 'home:state', mayAsk: screenPage, answer: home.view },
    { channel: 'home:retry', mayAsk: screenPage, answer: (pressed) => home.retry({ pressed: pressed === true }) },
    { channel: 'home:remove', mayAsk: screenPage, answer: buttons.remove },
    // A Cloud's page never learns the code of a sign-in: whoever has it could approve another account for this computer.
    { channel: 'home:sign-in', mayAsk: maySignIn, answer: async () => void (await buttons.signIn()) },
    { channel: 'home:repair', mayAsk: homePage, answer: home.repair },
    { channel: 'home:repair', mayAsk: screenPage, answer: repairLocal },
    { channel: 'home:sign-out', mayAsk: (from) => homePage(from) && isOwnShown(), answer: buttons.signOut },
    { channel: 'home:operation', mayAsk: homePage, answer: operation },
  ]
  for (const [channel, answers] of Map.groupBy(rows, (row) => row.channel)) {
    hub.answer(channel, (from, value) => {
      const row = answers.find(({ mayAsk }) => mayAsk(from))
      if (!row) throw new Error(`${channel} is only available in this app's window`)
      return row.answer(value)
    })
  }
  hub.answerNow('home:page', (from) => isExactlyTrue(() => homePage(from)))
  hub.answerNow('home:updating', (from) => isExactlyTrue(() => homePage(from) && newer.isUpdate()))
}
