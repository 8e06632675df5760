import type { AppWindow } from '../../platform/windows.ts'
import { serverAt } from '../places/environments/edits.ts'
import { isHandSaved } from '../places/environments/hand-saved.ts'
import { createInboxWatch } from '../places/places-together/inbox-watch.ts'
import type { PlacesTogether } from '../places/places-together/places-together.ts'
import type { Everywhere } from './everywhere.ts'

/** What waits for the person in the places that the window doesn't show. */
export function wireInboxWatch({
  isRemoteClient,
  places,
  tunnel,
  server,
  cookieRequests,
  knownServers,
  localServer,
  mainWindow,
  account,
  together,
  tell,
}: Everywhere & { together: () => PlacesTogether }) {
  const listed = (origin: string) =>
    account
      .client()
      ?.state()
      .clouds?.find((cloud) => cloud.origin === origin)

  const inbox = createInboxWatch({
    saved: places.current,
    local: localServer.request,
    fetch: knownServers.plainFetch,
    cookieFetch: cookieRequests.fetch,
    pin: (id) => together().ownServers.pin(id),
    tunnel,
    asleep(origin) {
      const place = serverAt(places.current(), origin)
      // Until the service has said how a Cloud is, a question could wake it.
      if (place && !isHandSaved(place) && !account.isRestored()) return true
      return origin === account.myCloud() ? account.gate.asleep() : listed(origin)?.power?.state === 'asleep'
    },
    fallsAsleep: account.fallsAsleep,
    shown() {
      const { visible = false, minimised = false } = mainWindow.current()?.state() ?? {}
      return server.ready && !isRemoteClient() && visible && !minimised
    },
    changed: tell.circlesChanged,
  })
  return {
    waiting: inbox.waiting,
    /** What the person sees on coming back is from now. */
    watch(window: AppWindow) {
      for (const event of ['show', 'restore'] as const) window.on(event, () => void inbox.look())
    },
  }
}
