import * as v from 'valibot'
import { ask, type Fetch } from '../../ground/requests.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { CredentialDocument, UpdateCredentials } from '../../this-computer/credentials/secure-credential-state.ts'
import { hasOwnKey, type Installation, plainAddress, token } from './broker.ts'

const LOOK_MS = 8_000
const REGISTRATION_MS = 15_000

const installation = v.object({ token, installationId: v.string() })
const refusal = v.object({ error: v.pipe(v.string(), v.nonEmpty()) })

export interface CheckInNeeds {
  /** The service's address. */
  readonly broker: string
  readonly env: NodeJS.ProcessEnv
  readonly read: () => CredentialDocument
  readonly update: UpdateCredentials
  /** Registers this computer anew with each call. Null where nobody is signed in, or the account has no such service. */
  readonly registerByAccount: () => Promise<(Installation & { readonly url: string }) | null>
  readonly fetch: Fetch
  readonly log: (line: string) => void
}

/**
 * Sees to it that this computer has a token that the service takes, and registers it only where it has none. Nobody's keys
 * wait for that: what came of it is saved in one short change, unless the keys have changed meanwhile.
 */
export async function checkIn({ broker, env, read, update, registerByAccount, fetch, log }: CheckInNeeds) {
  const before = read()
  if (hasOwnKey(before, env)) return
  const held = before.composioBrokerToken
  const isRefused = v.is(token, held) && (await refuses(held))
  if (v.is(token, held) && !isRefused) return
  const made = await register()
  if (!made && !isRefused) return

  await update((document) => {
    const { composioBrokerToken, composioInstallationId, ...rest } = document
    if (composioBrokerToken !== held || hasOwnKey(document, env)) throw new Error('the saved keys changed meanwhile')
    return made ? { ...rest, composioBrokerToken: made.token, composioInstallationId: made.installationId } : rest
  }).catch((error) => log(`connected-apps registration failed: ${reasonOf(error)}`))

  /** Any other answer, or none, may be an outage: that costs nobody a good token. */
  async function refuses(held: string) {
    const headers = { authorization: `Bearer ${held}` }
    const answer = await ask(`${broker}/v1/me`, { fetch, headers, wholeMs: LOOK_MS })
    return answer.outcome !== 'nothing' && answer.status === 401
  }

  async function register(): Promise<Installation | undefined> {
    try {
      const made = await registerByAccount()
      if (!made) return await registerDirectly()
      if (plainAddress(made.url) !== broker) throw new Error('the account returned an installation for another service')
      log('connected-apps installation registered through the account')
      return made
    } catch (error) {
      log(`connected-apps registration through the account failed: ${reasonOf(error)}`)
      return undefined
    }
  }

  async function registerDirectly(): Promise<Installation | undefined> {
    const answer = await ask(`${broker}/v1/installations`, {
      fetch,
      method: 'POST',
      json: {},
      wholeMs: REGISTRATION_MS,
    })
    const said = answer.outcome === 'answer' ? answer.json : undefined
    if (answer.outcome !== 'nothing' && answer.ok && v.is(installation, said)) {
      log('connected-apps installation registered')
      return said
    }
    log(`connected-apps registration failed: ${whyNot()}`)
    return undefined

    function whyNot() {
      if (answer.outcome === 'nothing') return reasonOf(answer.error)
      if (answer.ok) return 'the connected-apps service returned invalid credentials'
      return v.is(refusal, said) ? said.error : `HTTP ${answer.status}`
    }
  }
}
