/** A neighbour that arrives later. It is set once; `get` answers it, or nothing while it isn't there. */
export function late<Neighbour>() {
  let there: Neighbour | undefined
  return {
    get: () => there,
    set(neighbour: Neighbour) {
      if (there) throw new Error('already there')
      there = neighbour
    },
  }
}
