/** What every entry that starts the app when the person signs in passes on, so that it starts out of sight. */
export const HIDDEN_START = '--kiv-hidden'

export const isHiddenStart = (commandLine: readonly string[]) => commandLine.includes(HIDDEN_START)
