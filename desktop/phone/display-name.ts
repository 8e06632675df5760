/** This computer, as the person knows it and others show it. */
export const displayName = (host: string) =>
  host
    .replace(/\p{Cc}/gu, '')
    .trim()
    .slice(0, 80) || 'This computer'
