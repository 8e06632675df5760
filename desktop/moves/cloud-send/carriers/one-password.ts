import * as v from 'valibot'
import type { CloudAnswer } from '../../../cloud/sessions/owner-session.ts'
import { cleaner, fittingEntries } from '../../../ground/forms.ts'
import { CloudSendError, refusedError, sentence } from '../outcome.ts'
import type { Carry, Pass } from '../pass.ts'
import { choiceThere } from './bot-choice.ts'

const ROUTE = '/api/logins/1password'
const isVault = (key: string): key is string => /^[\w-]{1,128}$/.test(key)
const isItem = (key: string): key is string => /^[\w-]{1,128}:[\w-]{1,128}$/.test(key)
const readConnection = cleaner(
  v.object({
    token: v.string(),
    /** Which bots may use each vault, and each login that has a choice of its own. */
    grants: fittingEntries(v.unknown(), isVault),
    itemGrants: fittingEntries(v.unknown(), isItem),
  }),
)

/** This computer's 1Password. What only some bots may use is set before the token, so that it never opens to more. */
export const sendOnePassword: Carry = async (pass, { key, state, parts }) => {
  const { session, source } = pass
  const mine = readConnection((await source.secret({ kind: '1password' })).onePassword)
  if (!mine) throw new CloudSendError('local', '1Password is not connected on this computer.')
  const items = await choices(pass, mine.itemGrants)
  const vaults = await choices(pass, mine.grants)
  const connects = state === 'only-here' || parts?.includes('token')

  pass.begin(key, parts)
  await setItems(pass, items.bots, { keep: true })
  if (connects) {
    const answer = await session.call('POST', ROUTE, { token: mine.token })
    if (!answer.ok) throw tokenRefused(answer)
  }
  try {
    for (const [vault, bots] of Object.entries(vaults.bots)) {
      const answer = await session.call('PATCH', `${ROUTE}/vaults/${vault}`, { bots })
      const failed = 'My Cloud connected 1Password but could not keep its vaults to the same bots.'
      // A vault that the token doesn't reach there opens to nobody.
      if (!answer.ok && !(answer.own && answer.status === 404)) throw refusedError('refused', answer, failed)
    }
    await setItems(pass, items.bots)
  } catch (error) {
    if (connects) await disconnect(pass, error)
    throw error
  }
  const wait = items.wait || vaults.wait
  // Once the bot that it waits for is there, only the choices go again.
  if (wait) pass.begin(key, ['vaults'])
  pass.done(key, { wait })
  pass.result.onePassword = true
}

async function choices(pass: Pass, given: Readonly<Record<string, unknown>>) {
  const each = await Promise.all(
    Object.entries(given).map(async ([key, bots]) => [key, await choiceThere(pass, bots)] as const),
  )
  return {
    bots: Object.fromEntries(each.map(([key, { bots }]) => [key, bots])),
    wait: each.some(([, one]) => one.wait),
  }
}

/** With `keep`, the Cloud's other choices stay as they are. */
async function setItems({ session }: Pass, items: object, how: { keep?: true } = {}) {
  const answer = await session.call('PUT', `${ROUTE}/items`, { items, ...how })
  const isOlder = answer.status === 405 && !Object.keys(items).length
  const failed = 'My Cloud could not keep its 1Password logins to the same bots. Update My Cloud and send again.'
  if (!answer.ok && !isOlder) throw refusedError('refused', answer, failed)
}

/** A token whose vaults may be open to more bots than here doesn't stay. */
async function disconnect({ session }: Pass, cause: unknown) {
  const answer = await session.call('DELETE', ROUTE).catch(() => undefined)
  if (answer?.ok) return
  const left =
    "My Cloud connected 1Password but could not keep its vaults to the same bots, nor disconnect it again. Disconnect 1Password in My Cloud's settings, then send again."
  throw new CloudSendError('refused', left, { cause })
}

/** The Cloud's words speak to somebody who pasted a token there. */
function tokenRefused(answer: CloudAnswer) {
  const said = (answer.body as { error?: unknown } | null)?.error
  const isBad = /did not accept the token|not a whole 1Password|service account token/i.test(sentence(said) ?? '')
  if (answer.status !== 400 || !isBad) return refusedError('refused', answer, 'My Cloud could not connect 1Password.')
  const words =
    "My Cloud's 1Password did not accept this computer's token: it may have been revoked, expired, or lost access to its vault. Connect 1Password again in this computer's Settings → Vault, and it goes to My Cloud by itself."
  return new CloudSendError('refused', words, { final: true })
}
