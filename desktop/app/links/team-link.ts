/** The link to a team. It carries nothing but which team: that lets nobody in. */
const TEAM_LINK = /^marlzelk:\/\/team\/([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})$/

/** Only exactly the link names a team. */
const teamIdFromLink = (value: unknown): string | undefined =>
  typeof value === 'string' ? TEAM_LINK.exec(value)?.[1] : undefined

/** Takes team links out of the arguments themselves, so that a restart with them doesn't repeat one. The last counts. */
export function takeTeamLink(argv: string[]): string | undefined {
  const links = argv.flatMap((argument) => teamIdFromLink(argument) ?? [])
  if (links.length) argv.splice(0, argv.length, ...argv.filter((argument) => !teamIdFromLink(argument)))
  return links.at(-1)
}
