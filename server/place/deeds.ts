/** Something that the built-in bot does when it is told to. Whatever a place has for its bots adds rows of its own. */
export interface Deed {
  /** All that it is told, with what it needs of that in brackets. */
  readonly told: RegExp
  /** Whether this is the one, where several are told the same. */
  isMeant?(by: DoneBy): boolean
  /** What came of it. A failure is told by its own sentence. */
  does(by: DoneBy, ...words: string[]): Done | Promise<Done>
}

export interface DoneBy {
  /** The bot's id. */
  readonly bot: string
  readonly thread: string
}

export interface Done {
  readonly says: string
  readonly attachments?: readonly string[]
}

/** What a bot says of something that didn't work. */
export const failed = ({ message }: Error) => `That didn’t work: ${message}`

export const findDeed = (deeds: readonly Deed[], text: string) => deeds.find(({ told }) => told.test(text.trim()))

export async function doDeed(deeds: readonly Deed[], text: string, by: DoneBy): Promise<Done> {
  const deed = findDeed(
    deeds.filter(({ isMeant }) => isMeant?.(by) ?? true),
    text,
  )
  // Told before this server was started anew without it.
  if (!deed) return { says: text }
  const [, ...words] = deed.told.exec(text.trim()) ?? []
  try {
    return await deed.does(by, ...words)
  } catch (error) {
    return { says: failed(error as Error) }
  }
}
