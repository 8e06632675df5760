const ORGANIZATION_LINK = 'marlzelk://organization'

/** Takes the link out of the arguments, so that a restart with them doesn't repeat it. */
export function takeOrganizationDeepLink(argv: string[]): boolean {
  return takeExactly(argv, ORGANIZATION_LINK)
}

/** Removes each argument that is exactly this one, in place; answers whether there was any. */
export function takeExactly(argv: string[], link: string): boolean {
  const rest = argv.filter((argument) => argument !== link)
  const found = rest.length < argv.length
  if (found) argv.splice(0, argv.length, ...rest)
  return found
}
