import type { Place } from './place.ts'

/** What is under way at a place, by the name of whose it is and its kind. */
export function workAt({ workspace: { bots, chats, rooms }, turns }: Pick<Place, 'workspace' | 'turns'>) {
  const chat = chats.all().find(({ id }) => turns.isBusy(id))
  if (!chat) return undefined
  return chat.room
    ? { busy: rooms.get(chat.room)?.name ?? '', what: 'room' }
    : { busy: bots.get(chat.bot ?? '')?.name ?? '', what: 'bot' }
}
