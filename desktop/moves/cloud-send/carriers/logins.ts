import * as v from 'valibot'
import { cleaner, lenient } from '../../../ground/forms.ts'
import { CloudSendError, refusedError } from '../outcome.ts'
import type { Carry } from '../pass.ts'
import { choiceThere, isTheirsByNow } from './bot-choice.ts'

const readLogin = cleaner(
  v.object({
    site: v.string(),
    username: v.string(),
    password: v.string(),
    /** The secret of its one-time codes. */
    totp: lenient(v.pipe(v.string(), v.nonEmpty())),
    bots: v.optional(v.unknown()),
    exactHost: lenient(v.boolean()),
  }),
)
const readSecret = cleaner(
  v.object({
    id: v.string(),
    name: v.string(),
    value: v.string(),
    bots: v.optional(v.unknown()),
    source: v.optional(v.unknown()),
    refOnly: lenient(v.literal(true)),
  }),
)

export const sendLogin: Carry = async (pass, { key, id, label }) => {
  if (isTheirsByNow(pass, key)) return pass.done(key)
  const login = readLogin((await pass.source.secret({ kind: 'login', id })).login)
  if (!login) throw new CloudSendError('local', 'This login could not be read on this computer.')
  const { bots, isNarrowed, wait } = await choiceThere(pass, login.bots)
  pass.begin(key)
  const answer = await pass.session.call('POST', '/api/logins', { ...login, bots, exactHost: login.exactHost === true })
  if (!answer.ok) throw refusedError('refused', answer, 'My Cloud could not save the login.')
  if (isNarrowed) pass.result.notes.push({ kind: 'narrowed', login: label })
  pass.done(key, { wait })
  pass.result.logins += 1
}

/** It keeps its id, by which the settings of other things refer to it. */
export const sendSecret: Carry = async (pass, { key, id, label }) => {
  if (isTheirsByNow(pass, key)) return pass.done(key)
  const secret = readSecret((await pass.source.secret({ kind: 'secret', id })).secret)
  if (!secret) throw new CloudSendError('local', 'This secret could not be read on this computer.')
  const { bots, isNarrowed, wait } = await choiceThere(pass, secret.bots)
  pass.begin(key)
  const answer = await pass.session.call('POST', '/api/vault/secrets', { ...secret, bots })
  if (!answer.ok) throw refusedError('refused', answer, 'My Cloud could not save the secret.')
  if (isNarrowed) pass.result.notes.push({ kind: 'narrowed', login: label })
  pass.done(key, { wait })
  pass.result.secrets = (pass.result.secrets ?? 0) + 1
}
