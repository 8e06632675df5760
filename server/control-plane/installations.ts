import { TOKEN_PREFIXES } from '../../desktop/ground/token-forms.ts'
import { digest } from '../digest.ts'
import type { Caller } from '../incoming.ts'
import type { Random } from '../random.ts'
import type { Store } from '../workspace/store.ts'

/** One computer of a person's. Secrets are kept as digests. */
export interface Installation {
  readonly id: string
  readonly of: string
  /** The computer's own name for itself, by which it is known again. */
  readonly clientInstanceId: string
  readonly name: string
  readonly platform: string
  readonly appVersion?: string | undefined
  readonly credential: string
  /** Its host for life, also while it has no address. */
  readonly host: string
  /** Known once it has answered there. */
  readonly port?: number | undefined
  /** `deleting`: its removal was left half done. */
  readonly endpoint?: 'ready' | 'deleting' | undefined
  /** Whoever has this may serve the address. */
  readonly connector?: string | undefined
}

export function openInstallations({ store, random }: { store: Store; random: Random }) {
  const installations = store.records<Installation>('installation')
  const { all, get, change, remove } = installations
  const newCredential = () => `${TOKEN_PREFIXES.installation}${random.secret().slice(0, 22)}.${random.secret()}`
  /** Each address is one of this machine's own, since cookies know no ports. */
  const hosts = store.records<{ readonly id: string }>('host')

  return {
    all,
    get: (id = '') => get(id),
    change,
    remove,
    of: (person = '') => all().filter(({ of }) => of === person),
    register(about: Pick<Installation, 'of' | 'clientInstanceId' | 'name' | 'platform' | 'appVersion'>) {
      const credential = newCredential()
      const { id: host } = hosts.put({ id: `127.0.3.${hosts.all().length + 1}` })
      const installation = installations.put({ ...about, id: random.id(), credential: digest(credential), host })
      return { installation, credential }
    },
    rotate(id: string) {
      const credential = newCredential()
      change(id, { credential: digest(credential) })
      return credential
    },
    callerOf(token: string): Caller | undefined {
      const wanted = digest(token)
      const found = all().find(({ credential, connector }) => credential === wanted || connector === wanted)
      return found && { role: found.credential === wanted ? 'installation' : 'connector', id: found.id }
    },
  }
}
export type Installations = ReturnType<typeof openInstallations>
