/** Takes one line of text for the launch's log. */
export type Log = (line: string) => void
