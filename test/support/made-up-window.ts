import { createWaitingClick, type Message } from '../../desktop/places/switching/waiting-click.ts'
import { createMemoryShell } from '../../platform/memory/shell.ts'
import { createMadeUpClock, settle } from './made-up-clock.ts'

export const OWN_PAGE = 'http://127.0.0.1:8799/'
export const WAKING_SCREEN = 'http://127.0.0.1:8799/home'

/** The main window on this computer's page, with the click that waits in it. */
export async function madeUpWindow() {
  const { shell, openPage, inside } = createMemoryShell()
  const page = await openPage(OWN_PAGE)
  await settle()
  const clock = createMadeUpClock()
  const sent: Message[] = []
  const click = createWaitingClick({
    shown: () => (page.loading() ? undefined : page.url()),
    send: (...message) => void sent.push(message),
    isWaking: (url) => url === WAKING_SCREEN,
    clock,
  })
  page.on('navigated', ({ url }) => click.navigated(url))
  page.on('stopped', click.arrived)

  return {
    hub: shell.hub,
    call: inside(page).call,
    page,
    /** Settles once the page has come to rest. */
    async go(url: string) {
      await page.load(url)
      await settle()
    },
    clock,
    sent,
    click,
  }
}
export type MadeUpWindow = Awaited<ReturnType<typeof madeUpWindow>>
