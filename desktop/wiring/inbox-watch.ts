import { asleepAnswer } from '../cloud/clouds/power-gate.ts'
import { createInboxWatch } from '../places/places-together/inbox-watch.ts'
import type { Account } from './account.ts'
import type { Ground } from './ground.ts'
import type { wireLocalServer } from './local-server.ts'
import type { wireMainWindow } from './main-window.ts'

/** What waits for the person in the places that the window doesn't show. */
export function wireInboxWatch({
  places,
  server,
  cookieRequests,
  localServer,
  mainWindow,
  account,
  changed,
}: Pick<Ground, 'places' | 'server' | 'cookieRequests'> & {
  localServer: ReturnType<typeof wireLocalServer>
  mainWindow: ReturnType<typeof wireMainWindow>
  account: Account
  changed: () => void
}) {
  const listed = (origin: string) =>
    account
      .client()
      ?.state()
      .clouds?.find((cloud) => cloud.origin === origin)

  return createInboxWatch({
    saved: places.current,
    local: localServer.request,
    cookieFetch: cookieRequests.fetch,
    tunnel: () => undefined,
    asleep: (origin) =>
      origin === account.myCloud() ? account.gate.asleep() : listed(origin)?.power?.state === 'asleep',
    fallsAsleep(origin, answer) {
      const falls = answer.outcome !== 'nothing' && asleepAnswer(answer)
      if (falls && origin === account.myCloud()) account.gate.hold()
      return falls
    },
    shown() {
      const { visible = false, minimised = false } = mainWindow.current()?.state() ?? {}
      return server.ready && visible && !minimised
    },
    changed,
  })
}
