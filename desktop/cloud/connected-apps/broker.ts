import * as v from 'valibot'
import { isSafeAddress } from '../../ground/safe-address.ts'
import type { CredentialDocument } from '../../this-computer/credentials/secure-credential-state.ts'

/** Empty as long as the service has no address of its own: then there is none to ask. */
const SHIPPED_BROKER = ''
const OFF = ['off', '0', 'false', 'no']

/** With it, this computer's server uses connected apps through the service. */
export const token = v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/))

/** What the service knows this computer by. */
export interface Installation {
  readonly token: string
  readonly installationId: string
}

/** Where the service for connected apps is that a sign-in brings. Empty where there is none, or it is switched off. */
export function brokerAddress({ packaged, env }: { packaged: boolean; env: NodeJS.ProcessEnv }): string {
  if (OFF.includes(env.KIV_COMPOSIO_BROKER?.trim().toLowerCase() ?? '')) return ''
  return plainAddress(env.KIV_COMPOSIO_BROKER_URL?.trim() || (packaged ? SHIPPED_BROKER : ''))
}

/** An address as it is compared and built on. Empty for one to which no token may go. */
export function plainAddress(given: string): string {
  const url = URL.parse(given)
  if (!url || url.username || url.password || url.search || url.hash) return ''
  return isSafeAddress(url) ? url.origin + url.pathname.replace(/\/+$/, '') : ''
}

/** What this computer's server gets of the saved keys. */
export function brokerAccess(url: string, { composioBrokerToken: held }: CredentialDocument) {
  return url && v.is(token, held) ? { url, token: held } : null
}

/** Whether the person has a key of their own, which then is all that counts. */
export const hasOwnKey = ({ composioApiKey: key }: CredentialDocument, env: NodeJS.ProcessEnv) =>
  [key, env.COMPOSIO_API_KEY].some((one) => typeof one === 'string' && one.trim() !== '')
