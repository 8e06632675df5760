const MOST = 999

/** The count that a badge can show, whatever a page reports. */
export function normalizeUnreadCount(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return 0
  return Math.min(Math.max(Math.trunc(value), 0), MOST)
}
