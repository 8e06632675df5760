import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Shell } from '../../../platform/shell.ts'
import { type CloudExport, isForAnother } from '../../cloud/cloud-account/opening.ts'
import type { CloudHomeGrant } from '../../cloud/clouds/pairing-grant.ts'
import type { CloudSend } from '../../moves/cloud-send/cloud-send.ts'
import { openOwnerSession } from '../../moves/cloud-sessions/owner-session.ts'
import { createBackupHome } from '../../moves/one-home/backup-home.ts'
import type { HomeHere } from '../../moves/one-home/needs.ts'
import type { ServerRequest } from '../../this-computer/workspaces/real-copy.ts'
import type { Account } from '../account.ts'

const FOLDER = 'marlzelk-one-home'
const END_LABEL = 'Bring My Cloud home'

/** How what bots did on My Cloud comes home to this computer. */
export function wireHomecoming({
  shell: { profiles },
  path,
  account,
  installation,
  ...here
}: {
  readonly shell: Pick<Shell, 'profiles'>
  readonly path: (name: string) => string
  readonly account: Account
  readonly installation: () => Promise<string | null>
  readonly movedTo: () => string | undefined
  readonly local: HomeHere
  readonly request: ServerRequest
  readonly cameHome: CloudSend['cameHome']
}) {
  const folders = [join(tmpdir(), FOLDER), path(FOLDER)]
  const signedIn = () => {
    const client = account.client()
    if (!client) throw new Error('Sign in to Zelk Cloud first.')
    return client
  }
  const open = (label: string) => (grant: CloudHomeGrant) =>
    openOwnerSession(
      { origin: grant.origin, grant: async () => grant },
      { fetch: profiles.get().fetch, label, background: false },
    )
  const bringing = (label: string, grant: () => Promise<CloudExport>) =>
    createBackupHome({ ...here, folders, grant, open: open(label) })
  async function exported() {
    const id = await installation()
    return signedIn().exportHome(id === null ? {} : { installation: id })
  }

  return {
    /** My Cloud ended: the service starts it once more for this. */
    again: bringing(END_LABEL, exported),
    /** The same for a computer that shared its bots with it. */
    async ended(origin: string) {
      const answer = await exported().catch((error) => {
        if (isForAnother(error)) return { notHeld: true } as const
        throw error
      })
      if ('starting' in answer) return 'starting'
      if ('deleted' in answer) return 'gone'
      if ('notHeld' in answer || answer.grant.origin !== origin) return 'withheld'
      return open(END_LABEL)(answer.grant)
    },
    /** My Cloud goes on, and the person keeps the bots here. */
    keepHome: bringing("Bring this computer's bots home", async () => {
      if (!account.myCloud()) throw new Error('This computer has no My Cloud yet.')
      return { grant: await signedIn().pairHome() }
    }),
  }
}
