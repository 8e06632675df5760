import { withoutMissing } from '../../ground/forms.ts'
import { type EnvironmentsState, isRemote } from '../../ground/saved-places/environments.ts'
import type { Circle } from '../../places/rail/circle.ts'
import type { AccountRow } from './account-row.ts'
import type { KeptCircle, KeptPlaces } from './place-stash.ts'

/** Before the id of an account that has no place to show. */
const ACCOUNT = 'account:'

/** An account that waits, with what was kept of it. */
export interface WaitingAccount extends AccountRow, Pick<KeptPlaces, 'places' | 'rows'> {}

const isHere = ({ kind }: Circle) => kind === 'computer'

/** The Clouds of the account in use, as they will look while it waits: nothing is asked about them then. */
export const circlesToKeep = (circles: readonly Circle[]): KeptCircle[] =>
  circles.flatMap(({ id, name, color, kind, opens, forget, account, ended }) =>
    opens && (kind === 'cloud' || kind === 'team') && !forget && !account
      ? withoutMissing({ id, name, color, kind, opens: true as const, ended })
      : [],
  )

/**
 * All accounts' circles, each account's together: this computer's first, then the accounts by their addresses, whichever
 * is in use, so that no circle moves away under the pointer; then the servers that the person added.
 */
export function withAccounts(
  circles: readonly Circle[],
  {
    saved,
    email,
    accounts,
  }: {
    readonly saved: EnvironmentsState
    readonly email: string | undefined
    readonly accounts: readonly WaitingAccount[]
  },
): readonly Circle[] {
  if (accounts.length === 0) return circles
  // A Cloud that several accounts reach shows once, under the one in use if it is among them.
  const shown = new Map(saved.environments.filter(isRemote).map(({ origin, id }) => [origin, id]))
  const aliases = new Map<string, readonly string[]>()

  const waiting = accounts.map(({ id, email, signIn, places, rows }) => {
    const marks = { account: id, group: id, email, ...(signIn && { signIn }) }
    const own = rows.filter((row) => {
      const origin = places.find((place) => place.id === row.id)?.origin
      if (origin === undefined) return true
      const there = shown.get(origin)
      if (there === undefined) shown.set(origin, row.id)
      else if (there !== row.id) aliases.set(there, [...(aliases.get(there) ?? []), row.id])
      return there === undefined
    })
    // So that it can still be reached.
    const itself = { id: ACCOUNT + id, name: email, color: null, kind: 'account' as const, opens: true }
    return { email, circles: (own.length > 0 ? own : [itself]).map((circle): Circle => ({ ...circle, ...marks })) }
  })
  const active = circles
    .filter((circle) => !isHere(circle) && !circle.forget)
    .map((circle): Circle => ({ ...circle, group: 'active', ...(email && { email }) }))
  const groups = [{ email: email ?? '', circles: active }, ...waiting].toSorted((a, b) =>
    a.email.localeCompare(b.email),
  )

  return [
    ...circles.filter(isHere),
    ...groups
      .flatMap((group) => group.circles)
      .map((circle) => withoutMissing({ ...circle, aliases: aliases.get(circle.id) })),
    ...circles.filter(({ forget }) => forget).map((circle): Circle => ({ ...circle, group: 'hand' })),
  ]
}
