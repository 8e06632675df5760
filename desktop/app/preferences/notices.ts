/** The notices that a person can close, retired ones too: pages of older releases still ask for theirs. */
const DESKTOP_NOTICES = [
  'whats-new-2026-11',
  'boat-credit-2026-11',
  'wyndle-move-2026-11',
  'rozodav-offer-2026-11',
  'teams-2026-11b',
  'whats-new-2026-11b',
  'whats-new-2026-11c',
  'rozodav-offer-2026-12',
  'cloud-offer-2026-12',
  'whats-new-2026-12',
]
const MAX_ANNOUNCEMENTS_SEEN = 40

const CARD = /^announcement:[a-z0-9][a-z0-9-]{2,39}$/
const SPONSOR_DAY = /^announcement-sponsor:\d{4}-\d{2}-\d{2}$/
const READ = /^announcements-read-(\d{1,16})$/

const isFixed = (id: unknown): id is string => DESKTOP_NOTICES.includes(id as string)

/** What a stored list still means: the known notices in their own order, then the announcements. */
export function readNotices(stored: unknown): string[] {
  if (!Array.isArray(stored)) return []
  return [...DESKTOP_NOTICES.filter((id) => stored.includes(id)), ...keptAnnouncements(stored)]
}

/** The list with this notice closed: the same list when it was, or when there is no such notice. */
export function withNotice(seen: readonly string[], id: unknown): readonly string[] {
  if (seen.includes(id as string)) return seen
  if (isFixed(id)) return [...seen, id]
  if (typeof id !== 'string' || ![CARD, SPONSOR_DAY, READ].some((form) => form.test(id))) return seen
  return [...seen.filter(isFixed), ...keptAnnouncements([...seen, id])]
}

/** Announcements come without end, so only the newest marks stay. */
function keptAnnouncements(ids: readonly unknown[]): string[] {
  const texts = ids.filter((id) => typeof id === 'string')
  const cards = [...new Set(texts.filter((id) => CARD.test(id)))].slice(-MAX_ANNOUNCEMENTS_SEEN)
  const sponsorDay = texts
    .filter((id) => SPONSOR_DAY.test(id))
    .sort()
    .slice(-1)
  const read = texts
    .filter((id) => READ.test(id))
    .sort((a, b) => readTime(a) - readTime(b))
    .slice(-1)
  return [...cards, ...sponsorDay, ...read]
}

const readTime = (id: string) => Number(READ.exec(id)?.[1])
