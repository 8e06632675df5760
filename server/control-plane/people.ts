import { digest } from '../digest.ts'
import type { Caller } from '../incoming.ts'
import type { Random } from '../random.ts'
import type { Store } from '../workspace/store.ts'

interface Person {
  readonly id: string
  readonly email: string
}

/** Its id is its token's digest. */
interface SignIn {
  readonly id: string
  readonly of: string
}

/** Whoever signed in here with a mailed code. They have no account of the hosted service for that. */
export function openPeople({ store, random }: { store: Store; random: Random }) {
  const people = store.records<Person>('person')
  const signIns = store.records<SignIn>('sign-in')

  return {
    get: (id = '') => people.get(id),
    signIn(email: string) {
      const known = people.all().find((person) => person.email === email)
      const person = known ?? people.put({ id: random.id(), email })
      const token = `kiv_account_${random.secret()}`
      signIns.put({ id: digest(token), of: person.id })
      return { person, token }
    },
    signOut: (token: string) => signIns.remove(digest(token)),
    /** From now on it refuses this person's computers. */
    refuse(email: string) {
      for (const { id, of } of signIns.all()) if (people.get(of)?.email === email) signIns.remove(id)
    },
    callerOf(token: string): Caller | undefined {
      const signIn = signIns.get(digest(token))
      return signIn && { role: 'account', id: signIn.of }
    },
  }
}
export type People = ReturnType<typeof openPeople>
