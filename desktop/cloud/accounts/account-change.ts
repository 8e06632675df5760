import { reasonOf } from '../../ground/steps.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { SavedSignInStore } from '../cloud-account/session-reads.ts'
import { accountOf, type SavedSignIn } from './account-row.ts'
import type { WaitingAccounts } from './waiting-accounts.ts'

/** One account makes way for another, or for nobody. */
export interface Change {
  /** Whose sign-in is in use until then; nobody's while nobody is signed in. */
  readonly from: string | undefined
  /** That sign-in. */
  readonly old: SavedSignIn | undefined
  /** The old one stays signed in here, or leaves this computer, or is the same account with a sign-in that has ended. */
  readonly fate: 'waits' | 'leaves' | 'renewed'
  /** The old one is in no file: it is lost as soon as its client forgets it. */
  readonly unsaved?: boolean
  readonly next: SavedSignIn | undefined
  /** All accounts that wait before the change, but for one that leaves. */
  readonly waiting: readonly SavedSignIn[]
  /** Whether the person has chosen a place since they asked for the change. */
  readonly overtaken: () => boolean
}

/** How the rest of the app follows, each told of the change. */
export interface HandOver {
  /** Notes whose places are whose, while the old sign-in can still say so. */
  note(change: Change): unknown
  /** Hears what only the old sign-in can ask the service. */
  ask(change: Change): unknown
  /** Stops what runs for the old account. */
  stopWork(change: Change): unknown
  /** Settles once its Clouds have heard that work for them ends here, or didn't answer: their sign-ins end next. */
  goodbyes(): unknown
  /** Takes its places off the list, and its sessions out of the window. */
  takeAway(change: Change): unknown
  /** Brings back what was kept of the next account. */
  bringBack(next: SavedSignIn): unknown
  /** Takes the window where it belongs now. */
  placeWindow(change: Pick<Change, 'overtaken'>): unknown
  /** Forgets all that was kept of an account that has left this computer. */
  forget(account: string): unknown
  /** Tells the pages. */
  tell(): unknown
}

interface ChangeNeeds {
  /** The saved sign-in that is in use: the very store of the client, so that its writes and these keep their order. */
  readonly active: SavedSignInStore
  readonly waiting: WaitingAccounts
  readonly client: () => Pick<CloudAccountClient, 'quiesce' | 'reload' | 'signOut' | 'removal' | 'revokeSaved'>
  readonly handOver: HandOver
  readonly log: (line: string) => void
}

/** What has come of a change. */
export interface Outcome {
  /** The next account has the sign-in file, or nobody has. */
  handedOver: boolean
  /** The old account has left this computer: nothing here can end its sign-in later. */
  left: boolean
  /** The first of them. */
  failure?: { readonly error: unknown }
}

interface ChangeStep {
  readonly name: string
  /**
   * "first": nothing has changed yet, and a failure calls the change off. "well": only if all before it went well.
   * "handed over": once the old account is in use no more, whatever else fails, so that nothing of it stays behind.
   * "always": whatever failed. What fails there doesn't undo the change, and is only logged.
   */
  readonly runs: 'first' | 'well' | 'handed over' | 'always'
  /** Only where another account follows, or only where none does. */
  readonly to?: 'next' | 'nobody'
  run(change: Change & { readonly next: SavedSignIn }, outcome: Outcome): unknown
}

type ChangeAccount = (change: Change) => Promise<Outcome>

/**
 * Every change of account runs this one list. A kill between two steps leaves each sign-in in at least one of the two
 * files, and the one in the sign-in file is in use at the next start.
 */
export function createAccountChange({ active, waiting, client, handOver, log }: ChangeNeeds): ChangeAccount {
  const withOld = ({ waiting, old, fate }: Change) =>
    old && fate === 'waits' ? [...waiting.filter((one) => accountOf(one) !== accountOf(old)), old] : waiting

  const steps: readonly ChangeStep[] = [
    { name: 'note its places', runs: 'first', run: handOver.note },
    // Until the last write both accounts wait, whichever of them the sign-in file has.
    { name: 'let both wait', runs: 'first', to: 'next', run: (change) => waiting.keep(withOld(change)) },
    { name: 'ask in its name', runs: 'well', run: handOver.ask },
    {
      name: 'quieten its sign-in',
      runs: 'well',
      to: 'next',
      run({ fate, unsaved }, outcome) {
        client().quiesce()
        outcome.left = fate === 'leaves' && unsaved === true
      },
    },
    {
      name: 'put the next in use',
      runs: 'well',
      to: 'next',
      async run({ next, fate }, outcome) {
        await active.write(next)
        outcome.handedOver = true
        outcome.left = fate === 'leaves'
      },
    },
    {
      name: 'let the next wait no longer',
      runs: 'handed over',
      to: 'next',
      run: (change) => waiting.write(withOld(change), accountOf(change.next)),
    },
    // With nobody to follow, it is the sign-out itself that hands over.
    { name: 'stop its work', runs: 'well', to: 'nobody', run: handOver.stopWork },
    {
      name: 'sign out',
      runs: 'well',
      to: 'nobody',
      async run(_, outcome) {
        // A silent service is told meanwhile: whoever signs out and leaves mustn't leave their bots in the window.
        void client().signOut()
        const isGone = await client().removal()
        outcome.handedOver = outcome.left = true
        if (!isGone) throw new Error('its file is still there')
      },
    },
    { name: 'stop its work', runs: 'handed over', to: 'next', run: handOver.stopWork },
    // Each request that is still under way is broken off with them.
    { name: 'let its Clouds hear the end', runs: 'handed over', run: () => handOver.goodbyes() },
    { name: 'take its places away', runs: 'handed over', run: handOver.takeAway },
    {
      name: 'bring back the next places',
      runs: 'handed over',
      to: 'next',
      run: ({ next }) => handOver.bringBack(next),
    },
    // A client that stayed quiet would do nothing until the next launch.
    { name: 'read the sign-in again', runs: 'always', to: 'next', run: () => client().reload() },
    { name: 'place the window', runs: 'always', run: handOver.placeWindow },
    {
      name: 'end its sign-in',
      runs: 'always',
      to: 'next',
      run: ({ old }, { left }) => left && old && endSignIn(old, { client, log }),
    },
    {
      name: 'forget what was kept',
      runs: 'always',
      run: ({ from }, { left }) => left && from && handOver.forget(from),
    },
    { name: 'tell the pages', runs: 'always', run: handOver.tell },
  ]

  return async (change) => {
    const way = change.next ? 'next' : 'nobody'
    const outcome: Outcome = { handedOver: false, left: false }
    for (const { name, runs, to = way, run } of steps) {
      const skipped = (runs === 'well' && outcome.failure) || (runs === 'handed over' && !outcome.handedOver)
      if (to !== way || skipped) continue
      try {
        await run(change as Change & { next: SavedSignIn }, outcome)
      } catch (error) {
        log(`accounts: could not ${name} (${reasonOf(error)})`)
        if (runs !== 'always') outcome.failure ??= { error }
        if (runs === 'first') break
      }
    }
    return outcome
  }
}

/** Fails with what went wrong on the way. */
export function finished({ failure }: Outcome) {
  if (failure) throw failure.error
}

/** Ends a sign-in at the service. Here it has ended, even if the service can't be told. */
export async function endSignIn(
  record: SavedSignIn,
  { client, log }: Pick<ChangeNeeds, 'log'> & { readonly client: () => Pick<CloudAccountClient, 'revokeSaved'> },
) {
  await client()
    .revokeSaved(record)
    .catch((error) => log(`accounts: signed out here only (${reasonOf(error)})`))
}
