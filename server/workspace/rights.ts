import { BOT_PARTS } from '../../desktop/moves/cloud-send/kinds.ts'
import type { Named, Store } from './store.ts'

/** What only the place where a bot works has to say of it. The folder that it works in is this computer's, too. */
export const RIGHTS: readonly string[] = [...BOT_PARTS.access, 'cwd']
/** What a conversation has of its own can hold there alone. */
const IN_CONVERSATION = ['task', 'settings']

/** What the owner of this place lets a bot do without asking. */
export const rightsIn = (given: unknown): Readonly<Record<string, unknown>> =>
  Object.fromEntries(Object.entries(Object(given)).filter(([name]) => RIGHTS.includes(name)))

/** What came from elsewhere may do here what it might before. */
export function keepRights(before: Pick<Store, 'records'>, now: Pick<Store, 'records'>) {
  type Kept = Named & Readonly<Record<string, unknown>>
  for (const { id, ...bot } of before.records<Kept>('bot').all()) {
    const rights = rightsIn(bot)
    if (Object.keys(rights).length) now.records<Kept>('bot').change(id, rights)
  }
  const conversations = now.records<Kept>('conversation')
  for (const { id, ...conversation } of before.records<Kept>('conversation').all())
    for (const part of IN_CONVERSATION) {
      const rights = rightsIn(conversation[part])
      if (Object.keys(rights).length)
        conversations.change(id, { [part]: { ...Object(conversations.get(id)?.[part]), ...rights } })
    }
}
