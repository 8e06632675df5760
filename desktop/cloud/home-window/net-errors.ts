/** What the engine's numbers say of a page that didn't load. */

const within = (code: number, from: number, to: number) => code <= from && code >= to

/** Nobody knows the host's name. */
export const nameNotFound = (code: number): boolean => code === -105 || code === -137 || within(code, -800, -899)

/** Timed out, closed, reset, refused, failed, or no common encryption: what a firewall does, too. */
const notConnected = [-7, -100, -101, -102, -104, -107, -109, -113, -118, -130, -138]

/** The place showed a certificate that has expired, is for another name, or comes from nobody known. */
export const untrusted = (code: number): boolean => within(code, -200, -299)

/** This computer couldn't connect there, although it has a network. */
export const connectionError = (code: number): boolean =>
  nameNotFound(code) || notConnected.includes(code) || untrusted(code)

/** The place said nothing: the page that was asked for may be all right, and is worth asking for again. */
export const unanswered = (code: number): boolean => within(code, -1, -299)
