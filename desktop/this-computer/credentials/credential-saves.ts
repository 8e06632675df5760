import * as v from 'valibot'
import { CONNECTED_APPS_KEY, fitsEnvironment, PROVIDER_KEYS, type ProviderKey } from '../../ground/provider-keys.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { englishText, type NativeText } from '../../ground/words/native-text.ts'
import type { LocalServer } from '../server-child/local-server.ts'
import type { UpdateCredentials } from './secure-credential-state.ts'

/** The longest that the local server may take over a change of its settings. */
export const SERVER_ANSWER_MS = 15_000

/** Refusals that the server words in English alone, and the same words in the person's language. */
const DECIDER_ERRORS = new Map([
  ['serverError.decider.accountRequired', 'native.decider.accountRequired'],
  ['serverError.decider.jevRejected', 'native.decider.jevRejected'],
  ['serverError.decider.workersRejected', 'native.decider.workersRejected'],
  ['serverError.decider.routerRejected', 'native.decider.routerRejected'],
])

interface Needs {
  readonly packaged: boolean
  readonly server: Pick<LocalServer, 'port' | 'ready'>
  /** Asks the server as its owner. */
  readonly toServer: Fetch
  /** Whether the keyring encrypts now. */
  readonly available: () => Promise<boolean>
  /** The credential document's one writer. */
  readonly update: UpdateCredentials
  /** The person took their own key for connected apps away: this installation may register one. */
  readonly connectedAppsKeyCleared: () => void
  readonly t: NativeText
  /** The longest that the server may take: later saves wait behind this one. */
  readonly timeLimit?: () => AbortSignal
}

export type SaveWorkspaceCredential = (name: unknown, value: unknown, options?: unknown) => Promise<unknown>

/**
 * The one way in which a provider key is saved, or cleared by an empty text. It lies encrypted on disk before the
 * server makes it live; when the server refuses, everything is as before. Answers what the server said.
 */
export function createWorkspaceCredentialSave({
  packaged,
  server,
  toServer,
  available,
  update,
  connectedAppsKeyCleared,
  t,
  timeLimit = () => AbortSignal.timeout(SERVER_ANSWER_MS),
}: Needs): SaveWorkspaceCredential {
  return async (name, value, options) => {
    const key = PROVIDER_KEYS.find((one) => one.name === name)
    if (!key || typeof value !== 'string' || !fitsEnvironment(value)) throw new Error('Unsupported credential')
    const secret = value.trim()
    const tellServer = () => configure(credentialPatch(key, secret, options))
    if (!packaged) return tellServer()

    if (!(await available())) throw new Error('The operating-system credential store is unavailable')
    let answer: unknown
    await update(
      ({ [key.name]: _, ...rest }) => (secret ? { ...rest, [key.name]: secret } : rest),
      async () => {
        answer = await tellServer()
      },
    ).catch((error) => {
      throw error.name === 'KeyringLocked' ? new Error(t('native.credentials.keyringLocked')) : error
    })
    if (key === CONNECTED_APPS_KEY && !secret) connectedAppsKeyCleared()
    return answer
  }

  async function configure(patch: object): Promise<unknown> {
    if (packaged && !server.ready) throw new Error('The embedded bot server is unavailable')
    const address = `http://127.0.0.1:${server.port}/api/config${packaged ? '?secretStorage=external' : ''}`
    const answer = await ask(address, {
      fetch: toServer,
      method: 'PUT',
      json: patch,
      signal: timeLimit(),
      maxBytes: Number.POSITIVE_INFINITY,
    })
    // The page knows a refused key by the error's name, so no other failure has one of its own.
    if (answer.outcome === 'nothing') throw new Error(answer.error.message, { cause: answer.error })
    const body = answer.outcome === 'answer' ? answer.json : null
    if (!answer.ok) throw credentialSaveError(answer.status, body, t)
    return body
  }
}

/** Bots that are signed in to Claude can stay so when the first Anthropic key comes. */
function credentialPatch({ name, section, field }: ProviderKey, secret: string, options: unknown) {
  const staysSignedIn =
    name === 'anthropicApiKey' && (options as { everyClaudeBot?: unknown } | undefined)?.everyClaudeBot === false
  return { [section]: { [field]: secret, ...(staysSignedIn && { everyClaudeBot: false }) } }
}

const text = v.fallback(v.string(), '')
const refusal = v.fallback(v.object({ error: text, errorKey: text, code: text }), { error: '', errorKey: '', code: '' })

/** Its name tells the page that the provider refused the key. */
export function credentialSaveError(status: number, body: unknown, t: NativeText): Error & { readonly status: number } {
  const { error, errorKey, code } = v.parse(refusal, body)
  const known = DECIDER_ERRORS.get(errorKey)
  const message = known && error === englishText.t(known) ? t(known) : error
  const failure = new Error(message || `Could not save credential (HTTP ${status})`)
  if (code === 'key_rejected') failure.name = 'KeyRejected'
  return Object.assign(failure, { status })
}
