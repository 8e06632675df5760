/** Where every server tells anybody who it is. */
export const DESCRIPTOR = '/.well-known/marlzelk/environment'

/** The header with a text that nobody can foresee. The server signs it together with its name. */
export const QUESTION = 'x-kiv-question'
export const signedText = (environmentId: string, question: string) =>
  Buffer.from(`marlzelk: ${environmentId} answers ${question}`)
