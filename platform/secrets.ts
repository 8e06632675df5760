import type { Off } from './events.ts'

/** Encrypts with a key that this user's session keeps. */
export interface Secrets {
  /**
   * Asked afresh each time: a keyring can be gone. One that is only locked is available, and the person is asked to unlock
   * it: by every `encrypt` that may wait for them, and by `decrypt` once in a run. Both fail with an error named
   * `KeyringLocked` when they don't.
   */
  available(): Promise<boolean>
  /** "basic_text" means that the key lies in a file beside the data, for want of a keyring. */
  backend(): Promise<'secret_service' | 'basic_text'>
  encrypt(text: string, how?: { readonly mayAsk: boolean }): Promise<Uint8Array>
  /**
   * Fails with an error named `OtherKey` when the bytes were made with another key, or changed. Any other failure says
   * nothing about them: the keyring may answer the next time.
   */
  decrypt(bytes: Uint8Array): Promise<string>
  /** Told when the keyring came, opened or closed: what has failed may work now. */
  onChange(run: () => void): Off
}
