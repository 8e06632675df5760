/** Links that carry nothing: each counts only as exactly this. */
export const ORGANIZATION_LINK = 'marlzelk://organization'
export const CLOUD_LINK = 'marlzelk://cloud'

/** Takes the link out of the arguments themselves, so that a restart with them doesn't repeat it. True if it was there. */
export function takeLink(argv: string[], link: string): boolean {
  const rest = argv.filter((argument) => argument !== link)
  const found = rest.length < argv.length
  if (found) argv.splice(0, argv.length, ...rest)
  return found
}
