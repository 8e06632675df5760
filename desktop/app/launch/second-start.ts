/** One kind of thing that a second start can carry. True when it takes the start for itself. */
interface StartTaker {
  readonly name: string
  take(commandLine: string[]): boolean
}

/** What the running app does with a start that came second: the first taker that claims it ends the walk. */
export function createSecondStart({
  takers,
  otherwise,
}: {
  takers: readonly StartTaker[]
  otherwise: (commandLine: readonly string[]) => void
}) {
  return (commandLine: readonly string[]) => {
    const rest = [...commandLine]
    if (!takers.some(({ take }) => take(rest))) otherwise(rest)
  }
}
