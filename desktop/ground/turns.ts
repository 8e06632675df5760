/** Works that run one after another, whatever became of those before. */
export function createTurns() {
  let last: Promise<unknown> = Promise.resolve()
  return {
    /** Ends as this work does. */
    inTurn<Answer>(work: () => Answer | Promise<Answer>): Promise<Answer> {
      const turn = last.then(work)
      last = turn.catch(() => {})
      return turn
    },
    /** Settles once all that was asked for until now has ended. Never fails. */
    idle: () => last,
  }
}
