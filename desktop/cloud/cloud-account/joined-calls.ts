/** Two presses act once: a call for the same thing joins the one that is under way. */
export function createJoinedCalls<Result>() {
  let underWay: { readonly about: string; readonly result: Promise<Result> } | undefined

  return (about: string, run: () => Promise<Result>): Promise<Result> => {
    if (underWay?.about === about) return underWay.result
    const over = () => {
      if (underWay === begun) underWay = undefined
    }
    const begun = { about, result: run().finally(over) }
    underWay = begun
    return begun.result
  }
}
