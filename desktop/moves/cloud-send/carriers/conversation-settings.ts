import * as v from 'valibot'
import { cleaner, cleanerInTurns, fittingInTurns, isRecord } from '../../../ground/forms.ts'
import { refusedError, unusable } from '../outcome.ts'
import type { Pass } from '../pass.ts'

const BATCH = 500

const settings = v.fallback(v.optional(v.custom<Readonly<Record<string, unknown>>>(isRecord), {}), {})
const conversations = cleanerInTurns(
  v.objectAsync({ conversations: fittingInTurns(v.object({ threadId: v.string(), settings })) }),
)
const changed = cleaner(v.object({ changed: v.pipe(v.number(), v.safeInteger()) }))

/** Gives each conversation on the Cloud the settings of its own that it lacks there, such as its model or a snooze. */
export async function sendConversationSettings({ source, session, result, scoped }: Pass) {
  const route = scoped('/api/cloud-send/chats')
  const here = (await conversations(await source.json(route)))?.conversations ?? []
  const answer = await session.call('GET', route)
  const listed = answer.ok ? await conversations(answer.body) : undefined
  if (!listed) throw unusable(answer, 'My Cloud did not list its conversations.')
  const there = new Map(listed.conversations.map(({ threadId, settings }) => [threadId, settings]))
  const going = here.filter(({ threadId, settings }) => {
    const theirs = there.get(threadId)
    return theirs && Object.keys(settings).some((name) => !Object.hasOwn(theirs, name))
  })

  result.conversationSettings = 0
  for (let at = 0; at < going.length; at += BATCH) {
    const body = { v: 1, conversations: going.slice(at, at + BATCH) }
    const set = await session.call('POST', '/api/cloud-send/chats/settings', body)
    if (!set.ok) throw refusedError('refused', set, 'My Cloud could not set its conversations as they were.')
    result.conversationSettings += changed(set.body)?.changed ?? 0
  }
}
