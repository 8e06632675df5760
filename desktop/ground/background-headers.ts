/**
 * Goes with every request to a Cloud, or to a server of the person's own, that nobody waits for: it never counts as the
 * person's use there, which would keep a Cloud from falling asleep.
 */
export const BACKGROUND_HEADERS = { 'x-kiv-background': '1' } as const
