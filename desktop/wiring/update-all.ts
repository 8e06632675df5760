import { onFirstUse } from '../ground/first-use.ts'
import type { Fetch } from '../ground/requests.ts'
import { answerArea } from '../pages/senders/channel-rows.ts'
import type { SavedServer } from '../places/servers/server-status.ts'
import { tellThisComputer } from '../places/switching/shown-page.ts'
import type { AppUpdater } from '../places/update-all/app-update.ts'
import type { UpdateAllPage } from '../places/update-all/update-all.ts'
import type { Everywhere } from './everywhere.ts'

/** Servers, the coding engines on each machine and this app, all brought up to date in one run. */
export function wireUpdateAll({
  shell: { hub },
  cookieRequests,
  localServer,
  mainWindow,
  senders,
  servers,
  serverChanged,
  app,
}: Everywhere & {
  /** Those that the person saved by hand. */
  servers: () => readonly SavedServer[]
  /** One of them may have a new release. */
  serverChanged: (id: string) => void
  /** What updates this app. */
  app: () => Promise<AppUpdater>
}) {
  /** It has another port after each start, and knows its owner by what only the app sends. */
  const toOwnServer: Fetch = (url, init) => {
    const { pathname, search } = new URL(url)
    const headers = new Headers(init.headers)
    headers.delete('origin')
    return localServer.request(pathname + search, { ...init, headers })
  }
  const { open } = onFirstUse(async () => {
    const { openUpdateAll } = await import('../places/update-all/update-all.ts')
    return openUpdateAll({
      servers,
      fetch: cookieRequests.fetch,
      here: { origin: 'http://127.0.0.1', fetch: toOwnServer },
      app: await app(),
      changed(view) {
        tellThisComputer(mainWindow.current(), 'update-all:state', view)
        if (!view.running) Object.keys(view.rows).forEach(serverChanged)
      },
    })
  })

  const list = (given: unknown): readonly unknown[] => (Array.isArray(given) ? given : [])
  answerArea<UpdateAllPage>(hub, {
    guard: senders.localWorkspaceOnly,
    open,
    answers: {
      'update-all:survey': (all, isFresh) => all.survey(isFresh === true),
      'update-all:state': (all) => all.view(),
      'update-all:start': (all, ids, withApp, machines) => all.start(list(ids), withApp === true, list(machines)),
      'update-all:retry': (all, key) => all.retry(String(key)),
    },
  })
}
