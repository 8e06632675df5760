/** What went wrong with an update, by the codes that tell the app what the person can do. */
const CODES = {
  signature: 'ERR_UPDATER_INVALID_SIGNATURE',
  damaged: 'ERR_UPDATER_CHECKSUM_MISMATCH',
  feed: 'ERR_UPDATER_INVALID_RELEASE_FEED',
  broken: 'ECONNRESET',
  /** As where the file can’t be replaced: the person starts it in another place. */
  moved: 'EACCES',
}

export const updateFailure = (why: keyof typeof CODES, message: string, cause?: unknown) =>
  Object.assign(new Error(message, { cause }), { code: CODES[why] })
