import * as v from 'valibot'
import type { Hub } from '../../../platform/hub.ts'
import { PROVIDER_KEYS } from '../../ground/provider-keys.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import type { SaveWorkspaceCredential } from './credential-saves.ts'

interface PhoneAnswer {
  readonly status: number
  readonly body: unknown
}
/** Never fails. */
type PhoneSaver = (patch: unknown) => Promise<PhoneAnswer>

/** Takes keys from this computer's Settings. Answers what takes them from paired phones. */
export function serveCredentialSaves({
  hub,
  guard,
  save,
}: {
  readonly hub: Hub
  /** Lets this computer's own pages through. */
  readonly guard: Guard
  readonly save: SaveWorkspaceCredential
}): PhoneSaver {
  hub.answer(
    'credential:set',
    guard('credential:set', (_from, name, value, options) => save(name, value, options)),
  )
  return async (patch) => {
    const credential = phoneKeyCredential(patch)
    if (!credential) {
      const error = 'From a phone, only API keys can be changed. Change other settings on your computer.'
      return { status: 403, body: { error } }
    }
    try {
      return { status: 200, body: await save(credential.name, credential.value, credential.options) }
    } catch (failure) {
      const { message, status } = failure as Error & { status?: unknown }
      return { status: Number.isInteger(status) ? (status as number) : 503, body: { error: message } }
    }
  }
}

const phoneKeys = new Map(PROVIDER_KEYS.filter(({ phone }) => phone).map(({ section, name }) => [section, name]))
const plainKey = v.strictObject({ key: v.string() })
const anthropicKey = v.strictObject({ key: v.string(), everyClaudeBot: v.exactOptional(v.boolean()) })

/** The key that a phone's change of the settings stands for; null when it changes anything else. */
export function phoneKeyCredential(patch: unknown) {
  const [[section, fields] = [], ...others] = Object.entries(patch ?? {})
  const name = section && others.length === 0 && phoneKeys.get(section)
  const read = v.safeParse(section === 'anthropic' ? anthropicKey : plainKey, fields)
  if (!name || !read.success) return null
  const { key, ...options } = read.output
  return { name, value: key, options }
}
