export interface ServerStart {
  readonly port: number
  readonly dataDir: string
}

/** One area's variables for the server. A missing value takes the variable away, an inherited one too. */
export interface EnvironmentShare {
  readonly name: string
  give(start: ServerStart): Readonly<Record<string, string | undefined>>
}

/** The child's whole environment: what this process inherited, then each share over the ones before it. */
export function buildServerEnvironment(
  inherited: NodeJS.ProcessEnv,
  shares: readonly EnvironmentShare[],
  start: ServerStart,
): Record<string, string> {
  const all = Object.assign({}, inherited, ...shares.map(({ give }) => give(start)))
  return Object.fromEntries(Object.entries(all).filter((entry): entry is [string, string] => entry[1] !== undefined))
}
