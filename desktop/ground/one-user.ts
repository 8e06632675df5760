/** Something that only one of several may use at a time. Each gets a hand of its own for it. */
export function createOneUser() {
  let user: object | undefined
  return {
    hand() {
      const self = {}
      return {
        /** Answers whether it is this one's now. */
        take(): boolean {
          user ??= self
          return user === self
        },
        letGo() {
          if (user === self) user = undefined
        },
      }
    },
  }
}
export type Hand = ReturnType<ReturnType<typeof createOneUser>['hand']>
