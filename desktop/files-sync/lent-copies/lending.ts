/** A folder that bots may use on this computer. */
export interface LentFolder {
  readonly id: string
  readonly path: string
  readonly name: string
  /** They may change what is in it. */
  readonly write: boolean
}

/** What My Cloud is lent now. */
export type LentNow =
  /** Nothing, by the person's word. `never`: nobody has lent it anything so far. */
  | { readonly off: true; readonly never?: true }
  | {
      readonly lendingId: string
      readonly folders: readonly LentFolder[]
      readonly protectedPaths: readonly string[]
      /** Bots can't use any of it until the person goes on. */
      readonly paused?: true
    }

/** A lent folder, while bots can use it. */
export function usableFolder(lent: LentNow | undefined, lentId: string): LentFolder | undefined {
  return lent && !('off' in lent) && !lent.paused ? lent.folders.find(({ id }) => id === lentId) : undefined
}

/** Has bots of My Cloud use folders here, while this computer is on. */
export interface FilesLending {
  /** Nothing while that can't be told, as after a sign-out. */
  now(): { readonly place: string; readonly lent: LentNow } | undefined
  /** Whether anything more can be lent at the moment. */
  takesMore(): boolean
  /** Nothing where it can't be lent. */
  lend(pcPath: string, how?: { readonly write: boolean }): Promise<LentFolder | undefined>
  unlend(lentId: string): Promise<unknown>
}
