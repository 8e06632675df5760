import { createHash } from 'node:crypto'
import { type ChatVerdict, isWhole } from '../cloud-send/check/chats.ts'
import type { MoveCheck } from '../cloud-send/check/check.ts'
import type { MoveGaps } from '../cloud-send/check/gaps.ts'

type Report = Pick<MoveCheck, 'gaps' | 'chats' | 'attachments' | 'secrets'>
type WholeReport = Report & Pick<MoveCheck, 'tooBig'>

export const shortChats = (chats: readonly ChatVerdict[]) => chats.filter((chat) => !isWhole(chat))

/** What names each kind of gap, where an entry is no text by itself. */
const IDS = {
  items: ({ key }: MoveGaps['items'][number]) => key,
  parts: ({ key, parts }: MoveGaps['parts'][number]) => `${key}:${parts.join()}`,
  memory: ({ bot, path }: MoveGaps['memory'][number]) => `${bot}/${path}`,
  rooms: ({ id }: MoveGaps['rooms'][number]) => id,
}
const idOf = (kind: string, entry: unknown): string =>
  typeof entry === 'string' ? entry : IDS[kind as keyof typeof IDS](entry as never)

/** Names what is missing, whatever its order: two checks that miss the same have the same key. */
export function gapKey({ gaps, chats, attachments, secrets }: Report): string {
  const kinds = (Object.entries(gaps) as [string, readonly unknown[]][])
    .filter(([, list]) => list.length > 0)
    .sort(([a], [b]) => (a < b ? -1 : 1))
  const text = JSON.stringify({
    gaps: Object.fromEntries(kinds.map(([kind, list]) => [kind, list.map((one) => idOf(kind, one)).sort()])),
    chats: shortChats(chats)
      .map(({ threadId, missing, unstamped, path }) => [threadId, missing, unstamped, path].join(':'))
      .sort(),
    attachments: attachments.toSorted(),
    secrets: { differs: secrets.differs.toSorted(), missing: secrets.missing.toSorted() },
  })
  return createHash('sha256').update(text).digest('hex').slice(0, 24)
}

const listed = (pieces: readonly (string | false)[]) => pieces.filter(Boolean).join(', ')
const counts = (gaps: MoveGaps, about: (kind: string, list: readonly unknown[]) => string = () => '') =>
  Object.entries(gaps).map(([kind, list]) => list.length > 0 && `${list.length} ${kind}${about(kind, list)}`)
const sum = (numbers: readonly number[]) => numbers.reduce((all, one) => all + one, 0)

/** What is missing by kind and count, for the hosted service: nothing in it tells of the person. */
export function gapSummary({ gaps, chats, attachments, secrets }: Report): string {
  const short = shortChats(chats)
  const [rows, unstamped] = [sum(short.map((one) => one.missing)), sum(short.map((one) => one.unstamped))]
  const broken = short.filter(({ path }) => path === 'broken').length
  const details = listed([
    rows > 0 && `${rows} rows`,
    unstamped > 0 && `${unstamped} unstamped`,
    broken > 0 && `${broken} broken paths`,
  ])
  const all = listed([
    ...counts(gaps),
    short.length > 0 && `${short.length} chats (${details})`,
    attachments.length > 0 && `${attachments.length} attachments`,
    secrets.differs.length > 0 && `${secrets.differs.length} credentials differ`,
    secrets.missing.length > 0 && `${secrets.missing.length} credentials missing`,
  ])
  return all || 'something'
}

const IDS_LOGGED = 10

/** The same for this computer's log, which names rooms and conversations by their ids. */
export function gapsForLog({ gaps, chats, attachments, tooBig, secrets }: WholeReport): string {
  const byId = ['rooms', 'conversations', 'settings']
  const short = shortChats(chats)
  const credentials = secrets.differs.length + secrets.missing.length
  const all = listed([
    ...counts(gaps, (kind, list) => (byId.includes(kind) ? inBrackets(list.map((one) => idOf(kind, one))) : '')),
    short.length > 0 && `${short.length} chat paths${inBrackets(short.map(({ threadId }) => threadId))}`,
    attachments.length > 0 && `${attachments.length} attachments`,
    tooBig.length > 0 && `${tooBig.length} oversized attachments`,
    credentials > 0 && `${credentials} credentials`,
  ])
  return all || 'something'
}

function inBrackets(ids: readonly string[]): string {
  const plain = ids.filter((id) => /^[\w-]{1,200}$/.test(id))
  const more = plain.length - IDS_LOGGED
  const named = listed([...plain.slice(0, IDS_LOGGED), more > 0 && `${more} more`])
  return named && ` (${named})`
}

/** What a restore leaves as it is. */
const CREDENTIALS = ['login', 'secret', '1password']

/** Whether a Cloud has all that would be replaced here by its backup. */
export const holdsAll = ({
  gaps: { connections: _, items, ...others },
  chats,
  attachments,
  tooBig,
}: WholeReport): boolean =>
  items.every(({ kind }) => CREDENTIALS.includes(kind)) &&
  Object.values(others).every((list) => list.length === 0) &&
  chats.every(({ missing }) => missing === 0) &&
  attachments.length + tooBig.length === 0
