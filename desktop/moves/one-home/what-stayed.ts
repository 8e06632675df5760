import { englishText, type NativeText } from '../../ground/words/native-text.ts'
import type { MoveCheck } from '../cloud-send/check/check.ts'
import { shortChats } from './missing.ts'

/** Something that stayed on this computer, and why, in the person's words. */
export interface NotCarried {
  readonly label: string
  readonly error: string
}

const LINES_MAX = 8
const BOT_FOLDER = /^(?:task-)?workspaces\/([^/]+)\//

/** What a check found missing, as the person knows it: names and counts, and nothing of what it holds. */
export function whatStayed(
  { gaps, chats, attachments, secrets, names, owners }: MoveCheck,
  t: NativeText = englishText.t,
): NotCarried[] {
  const say = (key: string) => t(`native.cloud.stayed.${key}`)
  const counted = (key: string, n: number) => t(`native.cloud.stayed.${key}${n === 1 ? 'One' : 'Many'}`, { n })
  const nameOf = (id: string | undefined) => (id === undefined ? '' : (names[id] ?? '').trim())
  const botName = (id: string | undefined) => nameOf(id) || t('room.aBot')
  /** One line for each owner, in the order in which they first come. */
  const byOwner = <One>(all: readonly One[], ownerOf: (one: One) => string | undefined, line: OwnerLine) =>
    [...Map.groupBy(all, ownerOf)].map(([owner, theirs]) => line(owner, theirs.length))
  const together = (all: readonly unknown[], line: (n: number) => NotCarried) =>
    all.length > 0 ? [line(all.length)] : []

  const threads = [...gaps.conversations, ...gaps.settings, ...shortChats(chats).map(({ threadId }) => threadId)]
  const credentials = [...secrets.differs, ...secrets.missing]
  const lines: readonly NotCarried[] = [
    ...gaps.items.map(({ label }) => ({ label: label || say('something'), error: say('notArrived') })),
    ...gaps.parts.map(({ label }) => ({ label: label || say('something'), error: say('settings') })),
    ...gaps.rooms.map(({ name }) => ({ label: name || say('room'), error: say('roomNotArrived') })),
    ...byOwner(
      gaps.memory,
      ({ bot }) => bot,
      (bot, n) => ({ label: botName(bot), error: counted('memory', n) }),
    ),
    ...gaps.journal.map((bot) => ({ label: botName(bot), error: say('memoryHistory') })),
    ...byOwner(
      gaps.files,
      (path) => BOT_FOLDER.exec(path)?.[1],
      (bot, n) => ({ label: botName(bot), error: counted('file', n) }),
    ),
    ...byOwner(
      threads,
      (thread) => owners[thread],
      (owner, n) => ({ label: nameOf(owner) || say('chats'), error: counted('chat', n) }),
    ),
    ...together(gaps.runs, (n) => ({ label: say('routineHistory'), error: counted('run', n) })),
    ...together(gaps.learned, () => ({ label: say('learned'), error: say('learnedNotArrived') })),
    ...together(gaps.teams, () => ({ label: say('teamNotes'), error: say('teamNotesNotArrived') })),
    ...gaps.connections.map((id) => ({ label: id.replace(/^(mcp|key):/, '') || say('app'), error: say('addAgain') })),
    ...together(attachments, (n) => ({
      label: counted('attachment', n),
      error: say(n === 1 ? 'notArrived' : 'notArrivedMany'),
    })),
    ...together(credentials, (n) => ({
      label: counted('secret', n),
      error: say(n === 1 ? 'addAgain' : 'addAgainMany'),
    })),
  ]
  const told = [...new Map(lines.map((line) => [JSON.stringify([line.label, line.error]), line])).values()]
  if (told.length <= LINES_MAX) return told
  const more = told.length - (LINES_MAX - 1)
  const rest = { label: t('native.cloud.stayed.more', { n: more }), error: say('notArrivedMany') }
  return [...told.slice(0, LINES_MAX - 1), rest]
}
type OwnerLine = (owner: string | undefined, count: number) => NotCarried
