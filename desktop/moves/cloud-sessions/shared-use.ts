/** Who is using something that several share. */
export interface Use {
  begin(): void
  /** Answers whether nobody uses it any more. One who never began ends nothing. */
  end(): boolean
}

export function createSharedUse() {
  const using = new Set<object>()
  return {
    inUse: () => using.size > 0,
    stop: () => using.clear(),
    /** One of those who share it. */
    join(): Use {
      const me = {}
      return {
        begin: () => void using.add(me),
        end: () => using.delete(me) && using.size === 0,
      }
    },
  }
}
