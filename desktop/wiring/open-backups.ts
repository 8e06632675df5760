import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { realClock } from '../ground/clock.ts'
import { LOCAL_ID } from '../ground/saved-places/environments.ts'
import type { WhereBotsLive } from '../moves/bot-moves/where-bots-live.ts'
import { createAskPage } from '../organization/backups/ask-page.ts'
import { type Away, createBackups } from '../organization/backups/backups.ts'
import type { PortalClient } from '../organization/portal/portal-client.ts'
import { showsThisComputer, tellThisComputer } from '../places/switching/shown-page.ts'
import { createEncryptedRecord } from '../this-computer/credentials/encrypted-record.ts'
import type { Everywhere } from './everywhere.ts'

const FOLDER = 'marlzelk-company-backups'

/** Backups of this computer with the organization, which begin with what is saved of the daily ones. */
export function openBackups({
  client,
  file,
  whereBotsLive,
  shell: { hub, life, profiles, secrets },
  env,
  places,
  launch,
  defaultDir,
  localServer,
  mainWindow,
  switching: { clean },
}: Everywhere & { readonly client: PortalClient; readonly file: string; readonly whereBotsLive: WhereBotsLive }) {
  const { server, request } = localServer
  const window = mainWindow.current

  /** The old copy of bots that live elsewhere is worth nothing, and put back it would double them. */
  function away(): Away | undefined {
    const { frozen, place } = clean.marker()
    if (frozen) return { why: 'home', place: place ?? 'My Cloud' }
    return clean.ownCopy() ? undefined : { why: 'workspace' }
  }

  /** On Linux, all people of a computer share the temporary folder, which often lies in memory. */
  const caches = () => env.XDG_CACHE_HOME || join(life.folder('home'), '.cache')

  const backups = createBackups({
    client,
    server: () => (server.ready ? server.proc : undefined),
    request,
    away,
    isHere: () => !launch.quitting && places.current().activeId === LOCAL_ID,
    archive: localServer.archive.hand(),
    whereBotsLive,
    askPage: createAskPage({
      hub,
      page() {
        const now = window()
        return showsThisComputer(now) ? now.page : undefined
      },
      clock: realClock,
    }),
    file: createEncryptedRecord({ file, secrets, what: 'daily backup schedule' }),
    folder: join(process.platform === 'linux' ? caches() : tmpdir(), FOLDER),
    dataDir: defaultDir,
    appVersion: life.facts.version,
    fetch: profiles.get().fetch,
    onState: (state) => void tellThisComputer(window(), 'company-backups:state-changed', state),
  })
  // Before it has looked at the portal, nobody knows whether that takes backups, and one that is overdue would rest first.
  void client.start().then(backups.schedule.start)
  return backups
}
