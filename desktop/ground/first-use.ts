/**
 * Opens something when it is first needed, and once. What couldn't be opened, as while this computer has no more files to
 * give, is tried again by whoever needs it next.
 */
export function onFirstUse<Opened>(make: () => Promise<Opened>) {
  let opening: Promise<Opened> | undefined
  let opened: Opened | undefined
  return {
    open(): Promise<Opened> {
      opening ??= make().then(
        (made) => {
          opened = made
          return made
        },
        (error) => {
          opening = undefined
          throw error
        },
      )
      return opening
    },
    /** Nothing before somebody needed it. */
    opening: () => opening,
    /** What is open now. */
    opened: () => opened,
  }
}
