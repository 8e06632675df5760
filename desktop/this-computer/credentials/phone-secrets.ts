import type { PrivateReceiver } from '../server-child/private-port.ts'
import type { CredentialDocument, UpdateCredentials } from './secure-credential-state.ts'

/** The key pair to which phones seal secrets: the saved one, else a new one. Nothing when none could be saved. */
export async function ensurePhoneSecretIdentity<Identity>({
  read,
  update,
  readPhoneSecretIdentity,
  createPhoneSecretIdentity,
  withPhoneSecretIdentity,
  log,
}: {
  readonly read: () => CredentialDocument
  readonly update: UpdateCredentials
  readonly readPhoneSecretIdentity: (credentials: CredentialDocument) => Identity | null
  readonly createPhoneSecretIdentity: () => Promise<Identity>
  readonly withPhoneSecretIdentity: (credentials: CredentialDocument, identity: Identity) => CredentialDocument
  readonly log: (line: string) => void
}): Promise<Identity | undefined> {
  try {
    const saved = readPhoneSecretIdentity(read())
    if (saved) return saved
    const made = await createPhoneSecretIdentity()
    await update((credentials) => withPhoneSecretIdentity(credentials, made))
    return made
  } catch (error) {
    log(`phone credential key unavailable: ${(error as Error).message}`)
    return undefined
  }
}

/** Saves what phones sealed and the server opened. */
export function createPhoneSecretReceiver<Request>({
  decodePhoneSecretSaveRequest,
  savePhoneSecretOnce,
  log,
}: {
  readonly decodePhoneSecretSaveRequest: (message: unknown) => Request | null
  /** Answers the message for the server, whatever came of the save. */
  readonly savePhoneSecretOnce: (request: Request) => Promise<unknown>
  readonly log: (line: string) => void
}): PrivateReceiver {
  return {
    name: 'phone secrets',
    receive(child, message) {
      const request = decodePhoneSecretSaveRequest(message)
      if (!request) return false
      void savePhoneSecretOnce(request).then((result) => {
        try {
          child.post(result)
        } catch (error) {
          log(`phone credential save result failed: ${(error as Error).message}`)
        }
      })
      return true
    },
  }
}
