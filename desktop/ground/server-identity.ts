/** Where every server tells anybody who it is. */
export const DESCRIPTOR = '/.well-known/marlzelk/environment'

/** The header with a text that nobody can foresee. */
export const QUESTION = 'x-kiv-question'

/**
 * What a server signs of it: also as whom it was asked, so that nobody can have it answer for them by way of another address
 * that leads to it, such as one on the open internet. From there it signs no private one.
 */
export const signedText = (about: { environmentId: string; host: string; question: string }) =>
  Buffer.from(JSON.stringify(['marlzelk', about.environmentId, about.host, about.question]))
