import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Shell } from '../../../platform/shell.ts'
import { isForAnother } from '../../cloud/cloud-account/opening.ts'
import type { CloudHomeGrant } from '../../cloud/clouds/pairing-grant.ts'
import { openOwnerSession } from '../../cloud/sessions/owner-session.ts'
import type { CloudSend } from '../../moves/cloud-send/cloud-send.ts'
import { createBackupHome } from '../../moves/one-home/backup-home.ts'
import type { HomeHere } from '../../moves/one-home/needs.ts'
import type { ServerRequest } from '../../this-computer/workspaces/own-copy-guard.ts'
import type { Account } from '../account.ts'
import type { Everywhere } from '../everywhere.ts'

const FOLDER = 'marlzelk-one-home'

/** How what bots did on My Cloud comes home to this computer. */
export function wireHomecoming({
  shell: { profiles },
  path,
  account,
  installation,
  archive,
  ...here
}: {
  readonly shell: Pick<Shell, 'profiles'>
  readonly path: (name: string) => string
  readonly account: Account
  readonly installation: () => Promise<string | null>
  readonly movedTo: () => string | undefined
  readonly local: HomeHere
  readonly request: ServerRequest
  readonly archive: Everywhere['localServer']['archive']
  readonly cameHome: CloudSend['cameHome']
}) {
  const folders = [join(tmpdir(), FOLDER), path(FOLDER)]
  const signedIn = () => {
    const client = account.client()
    if (!client) throw new Error('Sign in to Zelk Cloud first.')
    return client
  }
  const openEnded = (grant: CloudHomeGrant) =>
    openOwnerSession(
      { origin: grant.origin, grant: async () => grant },
      { fetch: profiles.get().fetch, label: 'Bring My Cloud home', background: false },
    )
  async function exported() {
    const id = await installation()
    return signedIn().exportHome(id === null ? {} : { installation: id })
  }

  return {
    /** My Cloud ended: the service starts it once more for this. */
    again: createBackupHome({ ...here, archive: archive.hand(), folders, grant: exported, open: openEnded }),
    /** The same for a computer that shared its bots with it. */
    async ended(origin: string) {
      const answer = await exported().catch((error) => {
        if (isForAnother(error)) return { notHeld: true } as const
        throw error
      })
      if ('starting' in answer) return 'starting'
      if ('deleted' in answer) return 'gone'
      if ('notHeld' in answer || answer.grant.origin !== origin) return 'withheld'
      return openEnded(answer.grant)
    },
    /** My Cloud goes on, and the person keeps the bots here. */
    keepHome: createBackupHome({
      ...here,
      archive: archive.hand(),
      folders,
      async grant() {
        const mine = account.sessions.myCloud()
        if (!mine) throw new Error('This computer has no My Cloud yet.')
        return { grant: mine }
      },
      open: (mine) => account.sessions.at(mine, 'home'),
    }),
  }
}
