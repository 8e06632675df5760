import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import { createEmitter } from '../emitter.ts'
import type { Secrets } from '../secrets.ts'

type Keyring = 'open' | 'locked' | 'refused' | 'missing'

/** The key hangs on the app's folder, so that a later shell on the same folder reads what this one wrote. */
export function createSecrets({ folder }: { folder: () => string }) {
  let keyring: Keyring = 'open'
  let generation = 0
  const events = createEmitter<{ change: undefined }>()
  const key = () => {
    if (keyring === 'locked') throw new Error('the keyring is locked')
    if (keyring === 'refused') throw Object.assign(new Error('the keyring stays locked'), { name: 'KeyringLocked' })
    return createHash('sha256').update(`${generation} ${folder()}`).digest()
  }

  const secrets: Secrets = {
    available: async () => keyring !== 'locked',
    backend: async () => (keyring === 'missing' ? 'basic_text' : 'secret_service'),
    async encrypt(text) {
      const start = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', key(), start)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([start, cipher.getAuthTag(), body])
    },
    async decrypt(bytes) {
      const own = key()
      try {
        const decipher = createDecipheriv('aes-256-gcm', own, bytes.subarray(0, 12))
        decipher.setAuthTag(bytes.subarray(12, 28))
        return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString('utf8')
      } catch (error) {
        throw Object.assign(error as Error, { name: 'OtherKey' })
      }
    },
    onChange: (run) => events.on('change', run),
  }

  return {
    secrets,
    system: {
      /** "refused": the person is asked to unlock it, and doesn't. "missing" leaves the app with a key in a file. */
      setKeyring(state: Keyring) {
        keyring = state
        events.emit('change', undefined)
      },
      /** The keyring lost its key: nothing encrypted before can be read any more. */
      loseKey() {
        generation += 1
      },
    },
  }
}
