import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Shell } from '../../platform/shell.ts'
import type { CloudExport } from '../cloud/cloud-account/opening.ts'
import { openOwnerSession } from '../moves/cloud-sessions/owner-session.ts'
import { createBackupHome } from '../moves/one-home/backup-home.ts'
import type { HomeHere } from '../moves/one-home/needs.ts'
import type { ServerRequest } from '../this-computer/workspaces/real-copy.ts'
import type { Account } from './account.ts'

const FOLDER = 'marlzelk-one-home'

/** How what bots did on My Cloud comes home to this computer. */
export function wireHomecoming({
  shell: { life, profiles },
  account,
  installation,
  ...here
}: {
  readonly shell: Shell
  readonly account: Account
  readonly installation: () => Promise<string | null>
  readonly movedTo: () => string | undefined
  readonly local: HomeHere
  readonly request: ServerRequest
}) {
  const folders = [tmpdir(), life.folder('data')].map((folder) => join(folder, FOLDER))
  const signedIn = () => {
    const client = account.client()
    if (!client) throw new Error('Sign in to Zelk Cloud first.')
    return client
  }
  const bringing = (label: string, grant: () => Promise<CloudExport>) =>
    createBackupHome({
      ...here,
      folders,
      grant,
      open: (grant) =>
        openOwnerSession(
          { origin: grant.origin, grant: async () => grant },
          { fetch: profiles.get().fetch, label, background: false },
        ),
    })

  return {
    /** My Cloud ended: the service starts it once more for this. */
    again: bringing('Bring My Cloud home', async () => {
      const id = await installation()
      return signedIn().exportHome(id === null ? {} : { installation: id })
    }),
    /** My Cloud goes on, and the person keeps the bots here. */
    keepHome: bringing("Bring this computer's bots home", async () => {
      if (!account.myCloud()) throw new Error('This computer has no My Cloud yet.')
      return { grant: await signedIn().pairHome() }
    }),
  }
}
