import * as v from 'valibot'
import { listOf, whole } from '../../cloud/clouds/forms.ts'
import { cleaner } from '../../ground/forms.ts'
import { failureOf, refusedError, type SendFailure } from './outcome.ts'
import type { Pass } from './pass.ts'

export const ATTACHMENT_NAME = /^[A-Za-z0-9-]{1,80}\.[A-Za-z0-9]{1,10}$/
export const NAMES_AT_ONCE = 2_000
export const ATTACHMENT_ROUTE = '/api/cloud-send/chats/attachment'
const readMissing = cleaner(v.object({ missing: v.array(v.unknown()) }))

const LOCAL_LISTING_MS = 600_000
const attachments = cleaner(
  v.object({ attachments: listOf(v.object({ name: v.string(), size: whole(0, Number.MAX_SAFE_INTEGER) }), 1_000_000) }),
)

type Refusal = Pick<SendFailure, 'error' | 'final'>
const TOO_BIG: Refusal = {
  error: 'An attachment is bigger than My Cloud takes, so it did not go. Its chat went without it.',
  final: true,
}
const NOT_TAKEN: ReadonlyMap<number, Refusal> = new Map([
  [507, { error: "My Cloud's room for attachments is full, so an attachment did not go. Its chat went without it." }],
  [413, TOO_BIG],
])

/** The sizes of those that are here. A conversation may name more: somebody has deleted their files. */
export async function attachmentsHere({ source, scoped }: Pick<Pass, 'source' | 'scoped'>) {
  const route = scoped('/api/cloud-send/chats?attachments=1')
  const here = attachments(await source.json(route, { timeoutMs: LOCAL_LISTING_MS }))?.attachments ?? []
  return new Map(here.map(({ name, size }) => [name, size]))
}

/** Brings the Cloud the attachments that it lacks. One that it has no room for keeps no conversation from going. */
export async function sendAttachments({ source, session, record, result }: Pass, given: readonly string[]) {
  const names = given.filter((name) => ATTACHMENT_NAME.test(name))
  for (let at = 0; at < names.length; at += NAMES_AT_ONCE) {
    const asked = names.slice(at, at + NAMES_AT_ONCE)
    const answer = await session.call('POST', `${ATTACHMENT_ROUTE}s`, { names: asked })
    if (!answer.ok) throw refusedError('refused', answer, "My Cloud could not take the chats' attachments.")
    const missing = new Set(readMissing(answer.body)?.missing)
    for (const name of asked) {
      if (!missing.has(name) || (await sendOne(name))) record.put('missingAttachments', name, undefined)
    }
  }

  /** Answers whether there is nothing more to bring: it is there now, or gone here as well. */
  async function sendOne(name: string): Promise<boolean> {
    const failed = { key: `attachment:${name}`, kind: 'chats', label: 'Attachment' } as const
    if (record.get('missingAttachments', name) === 'too big') {
      result.failed.push({ ...failed, ...TOO_BIG })
      return false
    }
    let bytes: Uint8Array | undefined
    try {
      bytes = await source.bytes(`${ATTACHMENT_ROUTE}/${name}`)
    } catch (error) {
      // Its chat goes without it, and asks for it no more: the next pass that moves things does.
      record.put('missingAttachments', name, true)
      result.failed.push(failureOf(failed, error, 'It could not be read.'))
      return false
    }
    if (!bytes) return true
    const answer = await session.upload(`${ATTACHMENT_ROUTE}/${name}`, bytes, 'application/octet-stream')
    if (answer.ok) return true
    const why = NOT_TAKEN.get(answer.status)
    if (!why) throw refusedError('refused', answer, 'My Cloud could not take an attachment of the chats.')
    if (why === TOO_BIG) record.put('missingAttachments', name, 'too big')
    result.failed.push({ ...failed, ...why })
    return false
  }
}
