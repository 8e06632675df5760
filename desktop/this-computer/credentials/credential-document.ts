import { join } from 'node:path'
import { removeDrafts } from '../../ground/json-file.ts'
import { migrateWorkspaceConfigFile, secureComposioConfig } from './config-migration.ts'
import {
  type CredentialDocument,
  createSecureCredentialState,
  type SecureCredentialState,
  type UpdateCredentials,
} from './secure-credential-state.ts'
import type { SecureCredentialStore } from './secure-credential-store.ts'

/** The person's keys for the whole app, from the launch's read on. Everybody reads copies and writes through here. */
export function createCredentialDocument({
  store,
  packaged,
  defaultDir,
  changed,
  log,
}: {
  readonly store: Pick<SecureCredentialStore, 'unreadable' | 'saveSecureCredentials' | 'ask'>
  readonly packaged: boolean
  /** The data folder whose settings may hold keys in plain text. */
  readonly defaultDir: string
  /** Called after every update, also a failed one. */
  readonly changed: () => void
  readonly log: (line: string) => void
}) {
  let state: SecureCredentialState | undefined
  const save = store.saveSecureCredentials
  let isLocked = false
  /** The bots wait for the launch, so it can't wait for the person: once they have opened the keyring, the next one goes on. */
  const saveAtLaunch = (document: CredentialDocument) =>
    save(document, undefined, { mayAsk: false }).catch((error) => {
      isLocked ||= error.name === 'KeyringLocked'
      throw error
    })

  const updateSecureCredentialDocument: UpdateCredentials = async (derive, afterPersist) => {
    if (!state) throw new Error('Secure credentials are not ready')
    return state.update(derive, afterPersist).finally(changed)
  }

  return {
    /** As last committed; empty until it is open. */
    read: (): CredentialDocument => state?.read() ?? {},
    updateSecureCredentialDocument,
    /** For a quit: what is being written gets into the file first. */
    settled: async () => state?.settled(),

    /** Brings the document that the store read up to date and opens it to writers. No server may start before. */
    async open(found: CredentialDocument) {
      const readable = !store.unreadable()
      let document = readable ? await withoutUnusedKey(found) : found
      if (packaged && readable) {
        const configPath = join(defaultDir, 'config.json')
        removeDrafts(configPath)
        document = await secureComposioConfig({ configPath, credentials: document, save: saveAtLaunch, log })
        document = await migrateWorkspaceConfigFile({ configPath, credentials: document, save: saveAtLaunch, log })
      }
      // Last, since whatever else is asked of the keyring waits for their answer.
      if (isLocked) store.ask()
      state = createSecureCredentialState(document, save)
    },
    /**
     * Takes the place of the empty document that an unreadable one left. The settings are a running server's now: keys
     * in them wait for the next launch.
     */
    openLate(found: CredentialDocument) {
      state = createSecureCredentialState(found, save)
    },
  }

  /** A provider that the app no longer offers left its key behind. */
  async function withoutUnusedKey(found: CredentialDocument) {
    if (!Object.hasOwn(found, 'assemblyAiApiKey')) return found
    const { assemblyAiApiKey: _, ...rest } = found
    try {
      await saveAtLaunch(rest)
      return rest
    } catch (error) {
      log(`orphaned AssemblyAI key not removed: ${(error as Error).message}`)
      return found
    }
  }
}
