/** Where every server tells anybody who it is. */
export const DESCRIPTOR = '/.well-known/marlzelk/environment'
