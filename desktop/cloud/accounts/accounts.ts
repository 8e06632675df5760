import { realClock, wait } from '../../ground/clock.ts'
import { reasonOf } from '../../ground/steps.ts'
import { createTurns } from '../../ground/turns.ts'
import { unreadableRecord } from '../../this-computer/credentials/encrypted-record.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { SavedSignInStore } from '../cloud-account/session-reads.ts'
import { type Change, createAccountChange, endSignIn, finished, type HandOver } from './account-change.ts'
import { type AccountRow, accountInUse, accountOf, type SavedSignIn } from './account-row.ts'
import { type AddClient, createAdding } from './adding-account.ts'
import { createWaitingAccounts, usableSignIn } from './waiting-accounts.ts'

/** A quit waits so long for a Cloud to hear that its account leaves. */
const GOODBYE_MS = 1_500

interface Needs {
  /** The saved sign-in that is in use: the very store of the client, so that its writes and these keep their order. */
  readonly active: SavedSignInStore
  /** The sign-ins of the accounts that wait. */
  readonly saved: SavedSignInStore
  readonly client: () => CloudAccountClient
  /** A client of its own for an account that is being added. */
  readonly makeClient: (needs: { store: SavedSignInStore; onState: () => void }) => AddClient
  /** The hosted service's address. */
  readonly origin: string
  /** Why the account in use can't be left now, such as "moving". */
  readonly holding?: () => string | undefined
  readonly handOver: HandOver & WhoseWindow
  /** Asked as the person asks for something: answers whether they have chosen a place since. */
  readonly watchClicks: () => () => boolean
  readonly now?: () => number
  readonly log: (line: string) => void
}

/** Holds the window to the account in use where no change of account saw to it. */
export interface WhoseWindow {
  /** Keeps note of what the window can have of the account in use, for whenever that is gone. */
  isHere(account: string): void
  /**
   * However an account came into use, or went: the window keeps nothing of any other, and of nobody while nobody is
   * signed in. Answers whether something had to go.
   */
  onlyFor(account: string | undefined): Promise<boolean>
  /** Forgets whoever isn't signed in here any more. */
  keepOnly(accounts: readonly (string | undefined)[]): void
}

type SwitchAnswer = { readonly outcome: string; readonly email?: string }

/** All accounts that are signed in on this computer: one in use, the others waiting. No answer holds a token. */
export function createAccounts(needs: Needs) {
  const { active, client, origin, handOver, watchClicks, log, now = Date.now } = needs
  const { holding = () => undefined } = needs
  const logged = (error: unknown) => log(`accounts: ${reasonOf(error)}`)
  const waiting = createWaitingAccounts({ store: needs.saved, origin, now, log })
  const changeAccount = createAccountChange({
    active,
    waiting,
    client,
    handOver: {
      ...handOver,
      takeAway(change) {
        if (changing) changing.listed = undefined
        return handOver.takeAway(change)
      },
      bringBack(next) {
        if (changing) changing.listed = changing.next
        return handOver.bringBack(next)
      },
    },
    log,
  })
  const { inTurn, idle } = createTurns()
  /** The account in use is on its way off this computer, and nobody follows. */
  let isLeaving = false
  /** While accounts change places, the client says nothing for seconds: whose places are listed, and whose come next. */
  let changing: { listed: AccountRow | undefined; readonly next: AccountRow | undefined } | undefined
  /** How many accounts were asked for, and aren't in use yet. */
  let asked = 0

  const inUse = () => accountInUse(client().state())?.id
  const listed = () => (changing ? changing.listed : accountInUse(client().state()))

  function others(): readonly AccountRow[] {
    const rows = waiting.rows(listed()?.id)
    const next = changing?.next
    const isMissing = next && next.id !== listed()?.id && rows.every(({ id }) => id !== next.id)
    return isMissing ? [...rows, next] : rows
  }

  /** The sign-in in use. A file that can't be read now may hold one, which must not be written over. */
  async function signInNow(): Promise<{ readonly old: SavedSignIn | undefined; readonly unsaved?: boolean }> {
    const held = client().signInNow()
    if (held) return { old: usableSignIn(origin, held.record), unsaved: held.unsaved }
    const record = await active.read().catch((error) => {
      if (!unreadableRecord(error)) throw error
    })
    return { old: usableSignIn(origin, record) }
  }

  /** Answers whether the next account has the sign-in file, also where something after that failed. */
  async function become(
    next: SavedSignIn | undefined,
    { waiting, fate = 'waits', overtaken }: Pick<Change, 'waiting' | 'overtaken'> & Partial<Pick<Change, 'fate'>>,
  ) {
    const now = await signInNow()
    changing = { listed: listed(), next: next?.account }
    try {
      // Its client may not have read it yet.
      const from = inUse() ?? (now.old && accountOf(now.old))
      return await changeAccount({ from, ...now, next, waiting, fate, overtaken })
    } finally {
      changing = undefined
      follow()
      // Who signs in while the one before still leaves loses their places with it. The service names them anew.
      if (!next && inUse()) void client().refresh()
    }
  }

  async function switchNow(id: string, overtaken: Change['overtaken']): Promise<SwitchAnswer> {
    if (id === inUse()) return { outcome: 'switched' }
    const hold = holding()
    if (hold) return { outcome: hold }
    const list = await waiting.read()
    const next = list.find((record) => accountOf(record) === id)
    if (!next) {
      waiting.remember(list)
      handOver.tell()
      return { outcome: 'gone' }
    }
    if (waiting.hasEnded(next)) return { outcome: 'sign-in', email: next.account.email }
    finished(await become(next, { waiting: list, overtaken }))
    return { outcome: 'switched' }
  }

  async function signOutNow(id: string, overtaken: Change['overtaken']) {
    const list = await waiting.read()
    const others = list.filter((record) => accountOf(record) !== id)
    if (id !== inUse()) {
      const record = list.find((one) => accountOf(one) === id)
      if (record) {
        await waiting.write(others, inUse())
        await endSignIn(record, { client, log })
        await Promise.try(handOver.forget, id).catch(logged)
      }
      handOver.tell()
      return { outcome: 'signed-out' }
    }
    const hold = holding()
    if (hold) return { outcome: hold }
    const next = others.find((record) => !waiting.hasEnded(record))
    isLeaving = !next
    const left = become(next, { waiting: others, fate: 'leaves', overtaken })
    finished(
      await left.finally(() => {
        isLeaving = false
      }),
    )
    return { outcome: 'signed-out' }
  }

  const adding = createAdding({
    ...needs,
    waiting,
    inTurn,
    inUse,
    holding,
    become,
    tell: handOver.tell,
  })

  /** Nobody is signed in. A sign-in that can't be read now may be anybody's. */
  const isFree = async () =>
    client().state().status === 'signed-out' && (await active.read().catch(() => 'unreadable')) === null

  function noteWindow() {
    const id = inUse()
    // Until the places of the next account are back, the list is that of the one before.
    if (!id || (changing && changing.listed !== changing.next)) return
    try {
      handOver.isHere(id)
    } catch (error) {
      logged(error)
    }
  }

  async function holdWindow() {
    const overtaken = watchClicks()
    noteWindow()
    if (!inUse() && !(await isFree())) return
    if (!(await handOver.onlyFor(inUse()))) return
    // A team's Cloud among them may be the account in use's, too.
    void client().refresh()
    void handOver.placeWindow({ overtaken })
  }

  const start = () =>
    inTurn(async () => {
      if (waiting.isKnown()) return
      const overtaken = watchClicks()
      await holdWindow().catch(logged)
      const list = await waiting.read()
      waiting.remember(list)
      handOver.keepOnly([inUse(), ...list.map(accountOf)])
      const next = list.find((record) => !waiting.hasEnded(record))
      if (next && (await isFree())) finished(await become(next, { waiting: list, overtaken }))
      else handOver.tell()
    }).catch(logged)

  function follow() {
    noteWindow()
    if (changing) return
    // The keyring may have been locked at the start.
    if (waiting.isKnown()) inTurn(holdWindow).catch(logged)
    else if (inUse() || client().state().status === 'signed-out') void start()
  }

  return {
    /** After the saved sign-in was restored. Without one, the first account whose sign-in is still good takes over. */
    start,
    /** Whose places are among the saved ones. */
    listed,
    others,
    /** While nobody knows, more than one: nothing that needs exactly one account may start on a guess. */
    count: () => (waiting.isKnown() ? others().length + (listed() ? 1 : 0) : 2),
    /** After each state of the client. */
    follow,
    /** Settles once no change is under way. */
    idle,
    /** As the app ends. Whoever signed out just before is signed out, even if their Cloud couldn't be told in that time. */
    async end() {
      await Promise.race([idle(), wait(realClock, GOODBYE_MS)])
      if (!isLeaving) return idle()
      void client().signOut()
      await client().removal()
    },
    /** Settles once no account makes way for another. Answers whether one did. */
    async handedOver(): Promise<boolean> {
      const isUnderWay = changing !== undefined || asked > 0
      if (isUnderWay) await idle()
      return isUnderWay
    },
    /** Puts a waiting account in use, with its own saved sign-in. */
    switchTo(id: string): Promise<SwitchAnswer> {
      const overtaken = watchClicks()
      asked += 1
      return inTurn(() => switchNow(id, overtaken)).finally(() => {
        asked -= 1
      })
    },
    /** Takes an account off this computer, also when the service can't be told. */
    signOut(id: string): Promise<SwitchAnswer> {
      const overtaken = watchClicks()
      return inTurn(() => signOutNow(id, overtaken))
    },
    ...adding,
  }
}
export type Accounts = ReturnType<typeof createAccounts>
