/** What the person reads of a failed update, by what went wrong. Never a path, a feed or a library's own words. */
export const UPDATE_TEXT = Object.freeze({
  tls: 'The update connection could not be verified. Check your clock, VPN or proxy; do not disable certificate checks.',
  integrity: 'The update failed verification. Download a fresh installer from the official release page.',
  disk: 'Not enough disk space to prepare the update. Free some space, then try again.',
  permission:
    'The update could not write to the app or its cache. Check folder permissions, or use the official installer.',
  busy: 'An update file is in use. Close other copies of Marlzelk, then try again.',
  feed: 'The update files are missing or invalid. Check the official release page, or try again later.',
  network: 'The update download was interrupted or the server is unavailable. Check your connection and try again.',
  prepareTimeout: 'Preparing the update took too long.',
  slowRestart: 'Restart is taking longer than expected. Quit and reopen Marlzelk to finish the update.',
  unavailable: 'updater unavailable',
})
export type UpdateCode = keyof typeof UPDATE_TEXT

/** The first that fits says what went wrong. Each reads the error's code, a blank and its message. */
const SIGNS: readonly (readonly [RegExp, UpdateCode])[] = [
  // A bad signature quotes its certificate, and is no matter of the connection.
  [/ERR_UPDATER_INVALID_SIGNATURE|ERR_UPDATER_CHECKSUM_MISMATCH/i, 'integrity'],
  [/CERT_|ERR_TLS_|UNABLE_TO_VERIFY_LEAF_SIGNATURE|SSL_ERROR|SELF_SIGNED_CERT_IN_CHAIN/i, 'tls'],
  // Behind it, the server's error page may say anything.
  [/^(?=.*ERR_UPDATER_INVALID_RELEASE_FEED).*HttpError: 5\d\d\b/s, 'network'],
  [/checksum|signature|codesign/i, 'integrity'],
  [/\bENOSPC\b|no space left|disk (is )?full/i, 'disk'],
  [/\b(EACCES|EPERM)\b|read.only (volume|file system)|permission denied|access is denied/i, 'permission'],
  [/\bEBUSY\b|being used by another process/i, 'busy'],
  [/certificate/i, 'tls'],
  [/\b404\b|cannot find.*\.yml|cannot parse update info|no files provided|ERR_UPDATER_INVALID_RELEASE_FEED/is, 'feed'],
  [/\b(ENOTFOUND|ECONNREFUSED|ECONNRESET|ETIMEDOUT|EAI_AGAIN)\b|net::ERR_/i, 'network'],
  [/HTTP.*\b5\d\d\b|status( code)?[:\s]+5\d\d\b/i, 'network'],
  [/ Preparing the update took too long\.$/, 'prepareTimeout'],
]
const ONLY_THE_PERSON_HELPS: readonly (UpdateCode | undefined)[] = ['integrity', 'disk', 'permission', 'busy']

export function updateErrorCode(error: unknown): UpdateCode | undefined {
  const { code = '' } = Object(error)
  // The whole feed may follow, with notes that mention anything.
  const [message] = messageOf(error).split(/\r?\nXML:\r?\n/)
  return SIGNS.find(([sign]) => sign.test(`${code} ${message}`))?.[1]
}

export function updateErrorMessage(error: unknown): string {
  const code = updateErrorCode(error)
  return code ? UPDATE_TEXT[code] : messageOf(error)
}

/** Whether trying again can't help before the person has done something. */
export const updateErrorNeedsPerson = (error: unknown): boolean =>
  ONLY_THE_PERSON_HELPS.includes(updateErrorCode(error))

function messageOf(error: unknown): string {
  const { message } = Object(error)
  return String(message || error || 'Update failed')
}
