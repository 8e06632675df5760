const ORGANIZATION_LINK = 'marlzelk://organization'

/** Takes the link out of the arguments themselves, so that a restart with them doesn't repeat it. True if it was there. */
export function takeOrganizationDeepLink(argv: string[]): boolean {
  const rest = argv.filter((argument) => argument !== ORGANIZATION_LINK)
  const found = rest.length < argv.length
  if (found) argv.splice(0, argv.length, ...rest)
  return found
}
