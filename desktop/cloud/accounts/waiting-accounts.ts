import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import { unreadableRecord } from '../../this-computer/credentials/encrypted-record.ts'
import { readSavedSignIn, savedRecord } from '../cloud-account/saved-sign-in.ts'
import type { SavedSignInStore } from '../cloud-account/session-reads.ts'
import { type AccountRow, accountOf, type SavedSignIn } from './account-row.ts'

/** What the encrypted file may hold, with room for what the encryption adds. A longer one could never be read again. */
const MOST_BYTES = 60_000

const documentForm = v.object({ v: v.literal(1), accounts: v.array(v.unknown()) })
const document = (accounts: readonly SavedSignIn[]) => ({ v: 1, accounts })

/** A record that this service's client can use; nothing for any other. */
export function usableSignIn(origin: string, record: unknown): SavedSignIn | undefined {
  const saved = readSavedSignIn(origin, record)
  return saved && savedRecord(saved.grant, saved.planHint)
}

/** The accounts that are signed in here and not in use. Each costs a record in one file and nothing else. */
export function createWaitingAccounts({
  store,
  origin,
  now,
  log,
}: {
  store: SavedSignInStore
  origin: string
  now: () => number
  log: (line: string) => void
}) {
  let listed: readonly Pick<SavedSignIn, 'account' | 'expiresAt'>[] = []
  let known = false

  /** What is listed until the next look at the file. */
  function remember(list: readonly SavedSignIn[]) {
    listed = list.map(({ account, expiresAt }) => ({ account, expiresAt }))
  }

  const hasEnded = ({ expiresAt }: Pick<SavedSignIn, 'expiresAt'>) => expiresAt <= now()

  return {
    /** One that stands in both files, after a crash, is the one in use and doesn't wait. */
    rows: (inUse: string | undefined): AccountRow[] =>
      listed
        .filter(({ account }) => account.id !== inUse)
        .map((one) => ({ ...one.account, ...(hasEnded(one) && { signIn: true as const }) })),
    /** Whether the file was ever read. Until then nobody knows how many accounts there are. */
    isKnown: () => known,
    remember,
    hasEnded,
    /** Fails while the keyring is locked: that is no empty file. */
    async read(): Promise<SavedSignIn[]> {
      const found = await store.read().catch((error) => {
        if (!unreadableRecord(error)) throw error
        log('accounts: the saved sign-ins could not be read and were dropped')
        return null
      })
      const list = found === null ? document([]) : cleaner(documentForm)(found)
      known = true
      if (!list) throw new Error('These saved sign-ins are from a newer version.')
      return list.accounts.flatMap((record) => usableSignIn(origin, record) ?? [])
    },
    /** Just as they are given: while accounts change places, one may stand in both files. */
    async keep(list: readonly SavedSignIn[]) {
      await store.write(document(list))
      remember(list)
    },
    /** Each account once, without the one that is in use. */
    async write(list: readonly SavedSignIn[], inUse: string | undefined) {
      const ids = list.map(accountOf)
      const kept = list.filter((_, at) => ids[at] !== inUse && ids.indexOf(ids[at] as string) === at)
      await store.write(kept.length > 0 ? document(kept) : null)
      remember(kept)
    },
    /** Whether so many sign-ins could still be read again. */
    fits: (list: readonly SavedSignIn[]) => Buffer.byteLength(JSON.stringify(document(list))) <= MOST_BYTES,
  }
}
export type WaitingAccounts = ReturnType<typeof createWaitingAccounts>
