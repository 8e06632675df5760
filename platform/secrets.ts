/** Encrypts with a key that this user's session keeps. */
export interface Secrets {
  /** Asked afresh each time: a keyring can be gone. One that is only locked is available. */
  available(): Promise<boolean>
  /** "basic_text" means that the key lies in a file beside the data, for want of a keyring. */
  backend(): Promise<'secret_service' | 'basic_text'>
  /** Asks the person to unlock their keyring; fails with an error named `KeyringLocked` when they don't. */
  encrypt(text: string): Promise<Uint8Array>
  /** Fails when the bytes were made with another key, or changed. */
  decrypt(bytes: Uint8Array): Promise<string>
}
