import { type BotMove, isHeld } from './move-record.ts'

/** A bot on its way to another place. */
export interface Traveller {
  readonly id: string
  readonly name: string
  /** What the person calls the place that it goes to. */
  readonly to: string
  /** It begins nothing where it was, until it has arrived or is let go of. */
  readonly isHeld: boolean
}

/** One kind of move, as the others have to know it. */
interface MoveKind<Name extends string> {
  /** The bots on their way by it. Fails while nobody can tell. */
  travellers(): readonly Traveller[]
  /** This computer's server is one of the two ends. */
  readonly here?: true
  /** It decides now where all bots live. */
  decides?(): boolean
  /** The kinds that it comes after: none of it starts while one of them decides. */
  readonly after?: readonly Name[]
}

/** Every kind of move in one place. Whatever starts asks it first: no bot goes two ways. */
export function createMoveTable<Name extends string>(kinds: Readonly<Record<Name, MoveKind<NoInfer<Name>>>>) {
  const names = Object.keys(kinds) as Name[]

  return {
    /** The kind that has to end before one of this kind may start. */
    waitsFor: (name: Name): Name | undefined => kinds[name].after?.find((other) => kinds[other].decides?.()),
    /** The same bot on its way by another kind of move. */
    elsewhere: (name: Name, botId: string): Traveller | undefined =>
      names
        .filter((other) => other !== name)
        .flatMap((other) => kinds[other].travellers())
        .find(({ id }) => id === botId),
    /** A bot that needs this computer's server to go on: for the rest of its way, or to work here again. */
    needsHere: (): Traveller | undefined =>
      names
        .filter((name) => kinds[name].here)
        .flatMap((name) => kinds[name].travellers())
        .find(({ isHeld }) => isHeld),
  }
}

/** Whether any of these moves goes on by itself. None does while its journal can't be read. */
export function goOn(moves: () => readonly BotMove[]): boolean {
  try {
    return travellersOf(moves()).length > 0
  } catch {
    return false
  }
}

/** The bots that an engine's moves carry. One that was stopped works where it was, once it was let go of. */
export const travellersOf = (moves: readonly BotMove[]): readonly Traveller[] =>
  moves
    .filter(({ phase, stopped, thaw }) => phase !== 'done' && (!stopped || thaw))
    .flatMap((move) =>
      (move.bots ?? [move.bot]).map(({ id, name }) => ({ id, name, to: move.team.name, isHeld: isHeld(move) })),
    )
