import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../desktop/ground/json-file.ts'
import { signedText } from '../../desktop/ground/server-identity.ts'

/** By which a desktop knows this folder's server again, under whatever address. Made once. */
export function environmentId(dataDir: string, newId: () => string): string {
  const path = join(dataDir, 'environment-id')
  // An empty one is what a power cut left.
  const known = textOf(path)
  if (known) return known
  const id = newId()
  replaceFile(path, id)
  return id
}

/** Proves that this folder's server says its name, and nobody who has only heard it. */
export function createProof(dataDir: string) {
  let key: KeyObject | undefined

  return (about: Parameters<typeof signedText>[0]) => {
    try {
      key ??= readKey(join(dataDir, 'environment-key'))
    } catch (error) {
      // Whoever doesn't know the key yet needs no proof.
      console.error(`no proof of who this server is: ${(error as Error).message}`)
      return undefined
    }
    return {
      key: createPublicKey(key).export({ format: 'jwk' }).x,
      proof: sign(null, signedText(about), key).toString('base64url'),
    }
  }
}

/** Made once, when somebody first asks for a proof. */
function readKey(path: string): KeyObject {
  const known = textOf(path)
  if (known) return createPrivateKey(known)
  const { privateKey } = generateKeyPairSync('ed25519')
  replaceFile(path, privateKey.export({ format: 'pem', type: 'pkcs8' }))
  return privateKey
}

function textOf(path: string): string {
  try {
    return readFileSync(path, 'utf8').trim()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}
