import { digest } from '../digest.ts'
import type { Random } from '../random.ts'
import type { Store } from '../workspace/store.ts'

/** The computers whose bots use connected apps through the service, by the digests of their tokens. */
export function openInstallations({ store, random }: { store: Store; random: Random }) {
  const all = store.records<{ readonly id: string; readonly digest: string }>('installation')
  return {
    add() {
      const token = digest(random.secret())
      const { id } = all.put({ id: random.id(), digest: digest(token) })
      return { installationId: id, token }
    },
    of(token: string) {
      const wanted = digest(token)
      return all.all().find((one) => one.digest === wanted)
    },
  }
}
export type Installations = ReturnType<typeof openInstallations>
