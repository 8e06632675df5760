import * as v from 'valibot'
import { cleaner, cleanerInTurns, fittingInTurns, fittingItems, lenient } from '../../ground/forms.ts'
import { readChatPage } from '../cloud-send/carriers/chats.ts'
import { type ChatHead, chatHead } from '../cloud-send/carriers/waiting-chats.ts'
import { readTaken } from '../cloud-send/chat-batch.ts'
import { lookForRows, readMissing } from '../cloud-send/lost-rows.ts'
import { withoutRights } from '../cloud-send/rights.ts'
import { failedBy } from './answers.ts'
import { type BothSides, bringAttachment, missingHere } from './attachments.ts'
import type { Pulled } from './mirror-state.ts'

const ROUTE = '/api/cloud-send/chats'
const START = { after: 0, id: '' }
const IDS_PAGE = 5_000
/** The most that one pull reads of one conversation. */
const PAGES_MAX = 10_000
/** The first tries for which all others wait: five minutes, while this computer would run the bots. */
const TRIES = 20

const listing = cleanerInTurns(v.objectAsync({ dataDir: v.string(), conversations: fittingInTurns(chatHead) }))
const idsPage = cleaner(v.object({ ids: fittingItems(v.string()), more: lenient(v.boolean()) }))

/**
 * Brings the rows that My Cloud gathered while this computer was away. Rows that are here stay as they are. Fails when
 * one side doesn't answer, and goes on from there the next time.
 */
export async function pullChats({
  session,
  local,
  late,
  pulled,
  homeless = new Map(),
  failed = new Map(),
  held = new Set(),
  lost = async () => {},
}: BothSides & {
  readonly pulled: Pulled
  /**
   * Conversations of bots that aren't here, with their newest row. A Cloud can have thousands, and they aren't tried
   * again before something is new in them.
   */
  readonly homeless?: Map<string, string>
  /** How often in a row a conversation couldn't come though both sides answered: a broken one must not keep the bots away. */
  readonly failed?: Map<string, number>
  /** Conversations that are here as far as they came, or as deleted as they were, as was seen since the app started. */
  readonly held?: Set<string>
  /** That Cloud has lost what it had before. */
  readonly lost?: () => Promise<unknown>
}) {
  const brought = { conversations: 0, messages: 0, waiting: 0 }
  let hasLost = false
  const listed = await session.call('GET', ROUTE)
  const there = listed.ok ? await listing(listed.body) : undefined
  if (!there) throw failedBy(listed, 'My Cloud did not list its conversations.')
  const { dataDir } = there
  await beginAnewWhereLost(there.conversations.map(({ threadId }) => threadId))
  for (const head of there.conversations) {
    const { threadId } = head
    try {
      await bring(head)
      failed.delete(threadId)
    } catch (error) {
      // Where a side doesn't answer, no other one would come either.
      if (Object(error).status === undefined) throw error
      const tries = (failed.get(threadId) ?? 0) + 1
      failed.set(threadId, tries)
      if (tries <= TRIES) throw error
      brought.waiting += 1
    }
  }
  return brought

  /**
   * What came can be gone here: the power went before it was on the disk, or the folder was put back to an earlier day.
   */
  async function beginAnewWhereLost(threads: readonly string[]) {
    const unsure = threads.flatMap((threadId) => {
      const cursor = pulled.get(threadId)
      return cursor && cursor !== 'removed' && cursor.id && !held.has(threadId) ? [{ threadId, id: cursor.id }] : []
    })
    // Where it doesn't say, it keeps nothing back: the next pull asks again.
    await lookForRows(local, unsure, (threadId, isLost) => {
      if (isLost) pulled.set(threadId, START)
      held.add(threadId)
    })
    await goOnWhereBack(threads)
  }

  /** What the person deleted here can be here again: they put back a backup of an earlier day. */
  async function goOnWhereBack(threads: readonly string[]) {
    const deleted = threads.filter((threadId) => pulled.get(threadId) === 'removed' && !held.has(threadId))
    const here = deleted.length ? await local.call('GET', ROUTE) : undefined
    const found = here?.ok && (await listing(here.body))
    if (!found) return
    const back = new Set(found.conversations.map(({ threadId }) => threadId))
    for (const threadId of deleted) {
      if (back.has(threadId)) pulled.set(threadId, START)
      held.add(threadId)
    }
  }

  /**
   * A row isn't where it was. A Cloud that was put back to an earlier day still has how the conversation began; where the person
   * deleted it and wrote in it anew, that is gone as well.
   */
  async function noteLoss(threadId: string, id: string) {
    if (hasLost || !id || (await isThere(threadId, id)) !== false) return
    const [first] = idsPage((await local.call('GET', `${ROUTE}/ids?thread=${threadId}&from=0`)).body)?.ids ?? []
    hasLost = first !== undefined && (await isThere(threadId, first)) === true
    if (hasLost) await lost()
  }

  /** Nothing where My Cloud doesn't say. */
  async function isThere(threadId: string, id: string) {
    let answer: boolean | undefined
    await lookForRows(session, [{ threadId, id }], (_, isLost) => {
      answer = !isLost
    })
    return answer
  }

  async function bring({ threadId, bot, room, last, lastId, busy }: ChatHead) {
    const cursor = pulled.get(threadId)
    if (cursor === 'removed' || (cursor?.after === last && cursor.id === lastId)) return
    if (homeless.get(threadId) === lastId) return
    if (busy) {
      brought.waiting += 1
      return
    }
    if (!cursor && (await isWhole(threadId))) {
      pulled.set(threadId, { after: last, id: lastId })
      return
    }
    let from = cursor ?? START
    for (let pages = 0; pages < PAGES_MAX; pages += 1) {
      const route = `${ROUTE}/rows?thread=${threadId}&after=${from.after}&id=${encodeURIComponent(from.id)}`
      const answer = await session.call('GET', route)
      if (answer.own && answer.status === 404) return
      const page = answer.ok ? readChatPage(answer.body) : undefined
      if (!page) throw failedBy(answer, "My Cloud did not hand over a conversation's rows.")
      if (page.restarted) await noteLoss(threadId, from.id)
      const { rows, attachments, task, leaf, roomInfo, more } = page
      if (rows.length) {
        for (const name of await missingHere({ local }, attachments))
          await bringAttachment({ session, local, late }, name)
        const owner = room ? { room, roomInfo } : { bot }
        const sent = pulled.get(threadId) !== undefined
        if (!(await add({ ...owner, threadId, task: withoutRights(task), rows, leaf, sent }, lastId))) return
      }
      if (!page.lastId) return
      from = { after: page.last, id: page.lastId }
      pulled.set(threadId, from)
      if (!more) return
    }
  }

  /** Answers whether this computer took them. */
  async function add(conversation: { readonly threadId: string; readonly [field: string]: unknown }, lastId: string) {
    const { threadId } = conversation
    const answer = await local.call('POST', ROUTE, { v: 1, dataDir, conversations: [conversation] })
    const said = answer.ok ? readTaken(answer.body) : undefined
    if (!said) throw failedBy(answer, "This computer could not add a conversation's rows.")
    if (said.removed.has(threadId)) {
      pulled.set(threadId, 'removed')
      return false
    }
    if (!said.accepted.has(threadId)) {
      brought.waiting += 1
      if (!said.waiting.has(threadId)) homeless.set(threadId, lastId)
      return false
    }
    brought.conversations += said.conversations
    brought.messages += said.messages
    return true
  }

  /** A conversation that is met first is mostly here already: its ids say so without a row. */
  async function isWhole(threadId: string): Promise<boolean> {
    for (let pages = 0; pages < PAGES_MAX; pages += 1) {
      const answer = await session.call('GET', `${ROUTE}/ids?thread=${threadId}&from=${pages * IDS_PAGE}`)
      const page = answer.ok ? idsPage(answer.body) : undefined
      if (!page) throw failedBy(answer, "My Cloud did not list a conversation's rows.")
      if (page.ids.length) {
        const checked = await local.call('POST', `${ROUTE}/verify`, {
          v: 1,
          conversations: [{ threadId, ids: page.ids }],
        })
        if (!checked.ok) throw failedBy(checked, 'Marlzelk on this computer did not answer.')
        if (readMissing(checked.body)?.conversations[0]?.missing.length !== 0) return false
      }
      if (!page.more) return true
    }
    return false
  }
}
