import type { LoadFailure } from '../../pages.ts'

/** The engine's names and numbers of what keeps a page from loading. */
const codes: Readonly<Record<string, number>> = {
  FAILED: -2,
  ABORTED: -3,
  FILE_NOT_FOUND: -6,
  TIMED_OUT: -7,
  ACCESS_DENIED: -10,
  BLOCKED_BY_CLIENT: -20,
  NETWORK_CHANGED: -21,
  BLOCKED_BY_ADMINISTRATOR: -22,
  BLOCKED_BY_RESPONSE: -27,
  CONNECTION_CLOSED: -100,
  CONNECTION_RESET: -101,
  CONNECTION_REFUSED: -102,
  CONNECTION_ABORTED: -103,
  CONNECTION_FAILED: -104,
  NAME_NOT_RESOLVED: -105,
  INTERNET_DISCONNECTED: -106,
  SSL_PROTOCOL_ERROR: -107,
  ADDRESS_INVALID: -108,
  ADDRESS_UNREACHABLE: -109,
  SSL_CLIENT_AUTH_CERT_NEEDED: -110,
  TUNNEL_CONNECTION_FAILED: -111,
  SSL_VERSION_OR_CIPHER_MISMATCH: -113,
  SSL_RENEGOTIATION_REQUESTED: -114,
  PROXY_AUTH_UNSUPPORTED: -115,
  BAD_SSL_CLIENT_AUTH_CERT: -117,
  CONNECTION_TIMED_OUT: -118,
  SOCKS_CONNECTION_FAILED: -120,
  SOCKS_CONNECTION_HOST_UNREACHABLE: -121,
  PROXY_CONNECTION_FAILED: -130,
  NAME_RESOLUTION_FAILED: -137,
  CERT_COMMON_NAME_INVALID: -200,
  CERT_DATE_INVALID: -201,
  CERT_AUTHORITY_INVALID: -202,
  CERT_CONTAINS_ERRORS: -203,
  CERT_NO_REVOCATION_MECHANISM: -204,
  CERT_UNABLE_TO_CHECK_REVOCATION: -205,
  CERT_REVOKED: -206,
  CERT_INVALID: -207,
  CERT_WEAK_SIGNATURE_ALGORITHM: -208,
  CERT_NON_UNIQUE_NAME: -210,
  CERT_WEAK_KEY: -211,
  CERT_NAME_CONSTRAINT_VIOLATION: -212,
  CERT_VALIDITY_TOO_LONG: -213,
  INVALID_URL: -300,
  DISALLOWED_URL_SCHEME: -301,
  UNKNOWN_URL_SCHEME: -302,
  INVALID_REDIRECT: -303,
  TOO_MANY_REDIRECTS: -310,
  UNSAFE_REDIRECT: -311,
  UNSAFE_PORT: -312,
  INVALID_RESPONSE: -320,
  INVALID_CHUNKED_ENCODING: -321,
  UNEXPECTED_PROXY_AUTH: -323,
  EMPTY_RESPONSE: -324,
  RESPONSE_HEADERS_TOO_BIG: -325,
  HTTP2_PROTOCOL_ERROR: -337,
  INVALID_AUTH_CREDENTIALS: -338,
  CONTENT_DECODING_FAILED: -330,
  CONTENT_LENGTH_MISMATCH: -354,
  INCOMPLETE_CHUNKED_ENCODING: -355,
  QUIC_PROTOCOL_ERROR: -356,
  QUIC_HANDSHAKE_FAILED: -358,
  HTTP_RESPONSE_CODE_FAILURE: -379,
  DNS_MALFORMED_RESPONSE: -800,
  DNS_SERVER_REQUIRES_TCP: -801,
  DNS_SERVER_FAILED: -802,
  DNS_TIMED_OUT: -803,
  DNS_CACHE_MISS: -804,
  DNS_SEARCH_EMPTY: -805,
  DNS_SORT_ERROR: -806,
  DNS_SECURE_RESOLVER_HOSTNAME_RESOLUTION_FAILED: -808,
  DNS_NAME_HTTPS_ONLY: -809,
}

/** A load that didn't succeed. */
export class LoadError extends Error implements LoadFailure {
  override readonly name = 'LoadError'
  readonly url: string
  readonly code: number
  readonly text: string
  readonly main = true

  /** `reason` as the engine words it: "net::ERR_ABORTED", or what its error page shows. */
  constructor(url: string, reason: string) {
    const text = nameOf(reason)
    // The address stays out of the message: it may carry a code, and messages are logged.
    super(`The page did not load: ${text}`)
    this.url = url
    this.text = text
    this.code = codes[text.slice('ERR_'.length)] ?? -2
  }
}

function nameOf(reason: string): string {
  // Error pages name a failed look-up by what a later check of the network found.
  if (reason.startsWith('DNS_PROBE')) return 'ERR_NAME_NOT_RESOLVED'
  if (reason.startsWith('HTTP ERROR')) return 'ERR_HTTP_RESPONSE_CODE_FAILURE'
  return reason.replace(/^net::/i, '') || 'ERR_FAILED'
}
