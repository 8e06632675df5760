import * as v from 'valibot'
import { listOf } from '../../../cloud/clouds/forms.ts'
import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { cleaner, lenient } from '../../../ground/forms.ts'
import type { SendSource } from '../pass.ts'
import { answered, type Patience } from '../patience.ts'
import { IDS_AT_ONCE, type RowIds, rowIds } from '../row-ids.ts'

const CONVERSATIONS_AT_ONCE = 200
const VERIFY_MS = 120_000
const VERIFY = '/api/cloud-send/chats/verify'
const NOT_CHECKED = 'My Cloud did not check the chats.'
const THREAD = /^[\w-]{1,200}$/

/** What a Cloud holds of one conversation. */
export interface ChatVerdict {
  readonly threadId: string
  /** Rows that it lacks. */
  readonly missing: number
  /** The owner's lines that aren't marked as theirs yet. */
  readonly unstamped: number
  /** Its visible path: this computer's own; a longer one that holds it; or another. */
  readonly path: 'equal' | 'inside' | 'broken'
}
export const isWhole = ({ missing, unstamped, path }: ChatVerdict) =>
  missing === 0 && unstamped === 0 && path !== 'broken'

const count = v.fallback(v.optional(v.pipe(v.number(), v.safeInteger()), 0), 0)
const pathForm = v.object({
  holds: v.fallback(v.optional(v.boolean(), false), false),
  at: lenient(v.string()),
  leaf: lenient(v.string()),
  length: lenient(v.number()),
})
const said = cleaner(
  v.object({
    conversations: listOf(
      v.object({
        threadId: v.string(),
        missing: v.fallback(v.optional(v.array(v.unknown()), []), []),
        unstamped: count,
        path: lenient(pathForm),
      }),
      CONVERSATIONS_AT_ONCE,
    ),
  }),
)
type Said = NonNullable<ReturnType<typeof said>>['conversations'][number]

interface Asked {
  readonly threadId: string
  readonly ids: readonly string[]
  readonly path?: { readonly after?: string | undefined; readonly ids: readonly string[]; readonly last: boolean }
}

/** Asks a Cloud which rows of these conversations it lacks, by their ids alone. */
export async function checkChats({
  source,
  session,
  threads,
  known,
  checked,
  atOnce,
  patience,
}: {
  source: Pick<SendSource, 'json'>
  session: OwnerSession
  threads: readonly string[]
  /** Found whole before, and the same since on both sides. */
  known(threadId: string): boolean
  /** After each conversation; without a verdict when it was known. */
  checked(threadId: string, verdict?: ChatVerdict): void
  /** Whatever is remembered meanwhile is written together. */
  atOnce(work: () => void): void
  patience: Patience
}): Promise<void> {
  let mostChats = CONVERSATIONS_AT_ONCE
  let mostIds = 2 * IDS_AT_ONCE
  const batch: Asked[] = []

  for (const threadId of threads.filter((id) => THREAD.test(id))) {
    if (known(threadId)) {
      checked(threadId)
      continue
    }
    const chunks = rowIds(source, threadId)
    const { value: first } = await chunks.next()
    if (!first) continue
    if (first.more) {
      checked(threadId, await checkLong(threadId, first, chunks))
      continue
    }
    const short = { threadId, ids: first.ids, path: { ids: first.path, last: true }, leaf: first.leaf }
    const full = batch.length >= mostChats || idsOf([...batch, short]) > mostIds
    if (batch.length && full) await settle(batch.splice(0))
    batch.push(short)
  }
  await settle(batch)

  async function verify(asked: readonly Asked[]): Promise<readonly Said[]> {
    const conversations = asked.map(({ threadId, ids, path }) => ({ threadId, ids, ...(path && { path }) }))
    const answer = await session.call('POST', VERIFY, { v: 1, conversations }, { timeoutMs: VERIFY_MS })
    const entries = said(answered(answer, NOT_CHECKED).body)?.conversations ?? []
    const byThread = new Map(entries.map((entry) => [entry.threadId, entry]))
    return asked.map(({ threadId }) => {
      const entry = byThread.get(threadId)
      if (!entry) throw new Error(NOT_CHECKED)
      return entry
    })
  }

  /** Several conversations in one request. Where that was too much work, they go in smaller ones from then on. */
  async function settle(first: readonly (Asked & { readonly leaf?: string | undefined })[]) {
    const waiting = first.length ? [first] : []
    for (let asked = waiting.shift(); asked; asked = waiting.shift()) {
      let answers: readonly Said[]
      try {
        answers = await verify(asked)
      } catch (error) {
        if (asked.length > 1 && wasTooMuch(error)) {
          patience.mayGoOn(error)
          mostChats = Math.ceil(asked.length / 2)
          mostIds = Math.max(IDS_AT_ONCE, Math.floor(mostIds / 2))
          waiting.unshift(asked.slice(0, mostChats), asked.slice(mostChats))
        } else {
          await patience.wait(error)
          waiting.unshift(asked)
        }
        continue
      }
      patience.moved()
      atOnce(() => {
        for (const [at, { threadId, missing, unstamped, path }] of answers.entries()) {
          const { leaf, path: mine } = asked[at] as (typeof asked)[number]
          const own = { leaf, length: mine?.ids.length ?? 0 }
          checked(threadId, { threadId, missing: missing.length, unstamped, path: comparePaths(own, path) })
        }
      })
    }
  }

  /** One that is too long for a single request, stretch after stretch. */
  async function checkLong(threadId: string, first: RowIds, rest: AsyncGenerator<RowIds>): Promise<ChatVerdict> {
    const total = { missing: 0, unstamped: 0, length: 0 }
    let leaf: string | undefined
    let path: Said['path'] = { holds: true, at: undefined, leaf: undefined, length: undefined }
    for (let chunk: RowIds | undefined = first; chunk; chunk = (await rest.next()).value) {
      const { ids, path: pathIds, more } = chunk
      const asked: Asked = {
        threadId,
        ids,
        ...(path?.holds && { path: { after: path.at, ids: pathIds, last: !more } }),
      }
      const [answer] = await patience.run(() => verify([asked]))
      total.missing += answer?.missing.length ?? 0
      total.unstamped += answer?.unstamped ?? 0
      total.length += pathIds.length
      leaf = chunk.leaf ?? leaf
      if (path?.holds) path = answer?.path
    }
    const { missing, unstamped, length } = total
    return { threadId, missing, unstamped, path: comparePaths({ leaf, length }, path) }
  }
}

const idsOf = (asked: readonly Asked[]) =>
  asked.reduce((sum, { ids, path }) => sum + ids.length + (path?.ids.length ?? 0), 0)

/** It took longer than the request may, here or at a gateway. Any other silence is a Cloud that isn't there. */
const wasTooMuch = (error: unknown) =>
  error instanceof Error && (error.name === 'TimeoutError' || (error as { status?: number }).status === 504)

function comparePaths(
  mine: { readonly leaf: string | undefined; readonly length: number },
  theirs: Said['path'],
): ChatVerdict['path'] {
  if (!theirs?.holds) return 'broken'
  return theirs.leaf === mine.leaf && theirs.length === mine.length ? 'equal' : 'inside'
}
