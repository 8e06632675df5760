export type FailureKind = 'dns' | 'certificate' | 'timeout' | 'refused' | 'noRoute' | 'unreachable'

/** The engine's names for failures, and those of sockets. The first that fits counts. */
const signs: readonly [FailureKind, RegExp][] = [
  ['dns', /NAME_NOT_RESOLVED|ENOTFOUND|EAI_AGAIN|EAI_NONAME/i],
  ['certificate', /ERR_CERT|CERT_|SELF_SIGNED|UNABLE_TO_VERIFY|ALTNAME|certificate/i],
  ['timeout', /TimeoutError|TIMED_OUT|ETIMEDOUT|aborted/i],
  ['refused', /CONNECTION_REFUSED|ECONNREFUSED/i],
  ['noRoute', /ADDRESS_UNREACHABLE|EHOSTUNREACH|ENETUNREACH|NETWORK_ACCESS_DENIED/i],
]

/** Why a request got no answer. */
export const failureKind = (error: unknown): FailureKind =>
  signs.find(([, sign]) => sign.test(textOf(error)))?.[0] ?? 'unreachable'

/** Whether it got none because this computer has no network, which says nothing of the server. */
export const isOffline = (error: unknown) => /ENETUNREACH|ENETDOWN|EAI_AGAIN/.test(textOf(error))

function textOf(error: unknown): string {
  const { message, name, cause } = Object(error)
  const { code, message: reason } = Object(cause)
  return [message, code, reason, name].join(' ')
}
