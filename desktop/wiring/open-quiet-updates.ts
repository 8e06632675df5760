import { quietSignals } from '../app/updates/quiet-signals.ts'
import { createLastInput } from '../moves/one-home/last-input.ts'
import type { Everywhere } from './everywhere.ts'

/** What tells that nobody would miss the app for a moment. */
export const openQuietSignals = (
  { shell, mainWindow, localServer, cookieRequests, switching, account }: Everywhere,
  busy: () => string | undefined,
) =>
  quietSignals({
    power: shell.power,
    window: mainWindow.current,
    lastInput: createLastInput({ page: () => mainWindow.current()?.page }),
    local: localServer.request,
    place: () => switching.home.pageOrigin(),
    cloudFetch: cookieRequests.fetch,
    asleep() {
      const shown = switching.home.pageOrigin()
      if (!shown || shown === account.myCloud()) return account.gate.asleep()
      const { clouds = [] } = account.client()?.state() ?? {}
      return clouds.find(({ origin }) => origin === shown)?.power?.state === 'asleep'
    },
    busy,
  })
