import { realClock } from '../ground/clock.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { activeRemote, isRemote } from '../ground/saved-places/environments.ts'
import { isHandSaved } from '../places/environments/hand-saved.ts'
import { wayTo } from '../places/places-together/way-to-server.ts'
import type { SavedServer, ServerStatus } from '../places/servers/server-status.ts'
import { tellThisComputer } from '../places/switching/shown-page.ts'
import type { Everywhere } from './everywhere.ts'

/** Of a hundred servers, dozens are looked at in one moment, and whoever hears of one look reads how all of them are. */
const TOGETHER_MS = 100

/** How the servers are that the person saved by hand. None is asked before a page wants to know. */
export function wireServerStatus({
  shell: { hub, life, power },
  places,
  tunnel,
  account,
  cookieRequests,
  knownServers,
  mainWindow,
  senders,
  tell,
}: Everywhere) {
  const handSaved = () =>
    places
      .current()
      .environments.filter(isRemote)
      .filter((entry) => isHandSaved(entry) && entry.origin !== account.myCloud())
  const saved = (): SavedServer[] =>
    handSaved().map(({ id, origin, ssh }) => ({ id, origin, tunnelled: ssh !== undefined }))

  let isTelling = false
  const { open, opened } = onFirstUse(async () => {
    const [{ checkServer }, { createServerStatus }] = await Promise.all([
      import('../places/servers/check-server.ts'),
      import('../places/servers/server-status.ts'),
    ])
    const status = createServerStatus({
      entries: saved,
      check: (origin) => checkServer(origin, { fetch: knownServers.plainFetch, cookieFetch: cookieRequests.fetch }),
      appVersion: life.facts.version,
      onChange() {
        if (isTelling) return
        isTelling = true
        realClock.after(TOGETHER_MS, () => {
          isTelling = false
          tell.circlesChanged()
          tellThisComputer(mainWindow.current(), 'environments:status-changed')
        })
      },
    })
    life.on('focus', () => status.retry())
    power.on('resume', () => status.retry())
    power.onMove(() => void (power.online() && status.retry()))
    return status
  })

  const channels: Readonly<Record<string, (status: ServerStatus, given: unknown) => unknown>> = {
    'environments:status': (status) => status.list(),
    'environments:retry': (status, id) => status.retry(typeof id === 'string' ? id : undefined),
  }
  for (const [channel, answer] of Object.entries(channels))
    hub.answer(
      channel,
      senders.localWorkspaceOnly(channel, async (_, given) => {
        const status = await open()
        status.sync()
        return answer(status, given)
      }),
    )

  /** Something on this computer has just changed that server. */
  const recheck = (id: string) => opened()?.recheck(id)
  /** The servers whose tunnel was up at the last look. */
  let reached = new Set<string>()

  return {
    saved,
    recheck,
    list: () => opened()?.list() ?? [],
    /** One that was forgotten hears nothing more. */
    placesChanged: () => opened()?.sync(),
    /** A server can answer as soon as its tunnel is up. */
    tunnelsChanged() {
      const before = reached
      reached = new Set(handSaved().flatMap((entry) => (entry.ssh && wayTo(entry, tunnel) === 'up' ? [entry.id] : [])))
      for (const id of reached.difference(before)) recheck(id)
    },
    /** Whoever was signed out of a server may have just signed in on its page. */
    pageStopped() {
      const shown = activeRemote(places.current())
      const status = opened()
        ?.list()
        .find(({ id }) => id === shown?.id)
      if (status?.state === 'signedOut') recheck(status.id)
    },
    close: () => opened()?.stop(),
  }
}
