import { reasonOf } from '../../ground/steps.ts'
import type { CloudAccountClient } from '../cloud-account/cloud-account.ts'
import type { SavedSignInStore } from '../cloud-account/session-reads.ts'
import { type Change, endSignIn, finished, type Outcome } from './account-change.ts'
import { accountOf, type SavedSignIn } from './account-row.ts'
import { usableSignIn, type WaitingAccounts } from './waiting-accounts.ts'

export type AddClient = Pick<
  CloudAccountClient,
  'state' | 'start' | 'emailStart' | 'emailVerify' | 'begin' | 'reopen' | 'cancel' | 'close'
>

/** How a further sign-in ended. */
interface Added {
  /** "already": that account is in use, and keeps the sign-in that it has. "added": it waits. */
  readonly outcome: 'switched' | 'added' | 'already' | 'failed'
  readonly email?: string
}

/** One sign-in of another account, in memory until it is whole. */
interface Add {
  readonly client: AddClient
  readonly held: () => SavedSignIn | undefined
  readonly byBrowser: boolean
  completion?: Promise<Added>
}

interface Needs {
  readonly makeClient: (needs: { store: SavedSignInStore; onState: () => void }) => AddClient
  readonly client: () => Pick<CloudAccountClient, 'refresh' | 'revokeSaved'>
  readonly origin: string
  readonly waiting: WaitingAccounts
  readonly inTurn: <Answer>(work: () => Promise<Answer>) => Promise<Answer>
  readonly inUse: () => string | undefined
  readonly holding: () => string | undefined
  readonly become: (next: SavedSignIn, how: Pick<Change, 'waiting' | 'fate' | 'overtaken'>) => Promise<Outcome>
  readonly watchClicks: () => Change['overtaken']
  readonly tell: () => unknown
  readonly log: (line: string) => void
}

/** Signs another account in beside the one in use, which goes on undisturbed until the new sign-in is whole. */
export function createAdding(needs: Needs) {
  const { makeClient, client, origin, waiting, inTurn, inUse, holding, become, tell, log } = needs
  let underWay: Add | undefined
  /** How the browser's way ended, until somebody has read it. */
  let result: Added | undefined

  function begin(byBrowser: boolean): Add {
    cancel()
    let record: unknown = null
    const store = {
      read: async () => record,
      async write(next: unknown) {
        record = next
      },
    }
    const onState = () => {
      if (underWay === add && add.client.state().status === 'connected') void complete(add)
    }
    const add: Add = { client: makeClient({ store, onState }), held: () => usableSignIn(origin, record), byBrowser }
    underWay = add
    return add
  }

  /** One that is being completed is left to end by itself: it may still have a token to end. */
  function cancel() {
    const add = underWay
    if (!add || add.completion) return
    underWay = undefined
    const record = add.held()
    if (record) void endSignIn(record, needs)
    add.client.cancel().catch(() => {})
    add.client.close()
  }

  function complete(add: Add): Promise<Added> {
    if (add.completion) return add.completion
    const overtaken = needs.watchClicks()
    const completion = inTurn(() => join(add.held(), overtaken)).finally(() => {
      add.client.close()
      if (underWay === add) underWay = undefined
    })
    add.completion = completion
    completion
      .catch((error): Added => {
        log(`accounts: ${reasonOf(error)}`)
        return { outcome: 'failed' }
      })
      .then((ended) => {
        if (!add.byBrowser) return
        result = ended
        tell()
      })
    return completion
  }

  async function join(record: SavedSignIn | undefined, overtaken: Change['overtaken']): Promise<Added> {
    if (!record) throw new Error('The new sign-in is gone.')
    let kept = false
    try {
      const answer = await place(record, overtaken, () => {
        kept = true
      })
      return { ...answer, email: record.account.email }
    } finally {
      // Nothing on this computer could end it later.
      if (!kept) await endSignIn(record, needs)
    }
  }

  /**
   * Puts the new sign-in where it belongs: in the place of the one that its account had, which the service may have ended
   * long ago. Only one that has just proved good in use stays.
   */
  async function place(record: SavedSignIn, overtaken: Change['overtaken'], keep: () => void): Promise<Added> {
    const id = accountOf(record)
    const list = await waiting.read()
    const isInUse = id === inUse()
    if (isInUse && (await client().refresh()).status !== 'reauth-required') return { outcome: 'already' }
    const [others, before] = [list.filter((one) => accountOf(one) !== id), list.find((one) => accountOf(one) === id)]
    if (!waiting.fits([...others, record])) throw new Error('No further account can be kept on this computer.')
    if (!isInUse && holding()) {
      await waiting.write([...others, record], inUse())
      keep()
      if (before) await endSignIn(before, needs)
      tell()
      return { outcome: 'added' }
    }
    // The one before waits until the new one is in use.
    const changed = await become(record, { waiting: list, fate: isInUse ? 'renewed' : 'waits', overtaken })
    if (changed.handedOver) {
      keep()
      if (before) await endSignIn(before, needs)
    }
    finished(changed)
    return { outcome: 'switched' }
  }

  return {
    /** Has a code mailed. Asked again, the code already sent stays good until the new one is on its way. */
    async addStart(email: unknown) {
      const add = underWay && !underWay.completion ? underWay : begin(false)
      if (add.client.state().message === 'restoring') await add.client.start()
      return add.client.emailStart(email)
    },
    async addVerify(code: unknown) {
      const add = underWay
      if (!add) return { outcome: 'expired' as const }
      const answer = await add.client.emailVerify(code)
      if (answer.outcome !== 'signed-in') return answer
      // Cancelled meanwhile, and its sign-in ended.
      return underWay === add || add.completion ? complete(add) : { outcome: 'expired' as const }
    },
    /** For an account that takes more than a code. */
    async addBrowser() {
      result = undefined
      const { client } = begin(true)
      await client.start()
      const { status, enrollment } = await client.begin()
      if (status !== 'connecting') return { outcome: 'failed' as const }
      return { outcome: 'browser' as const, ...(enrollment && { code: enrollment.userCode }) }
    },
    /** Opens the browser's page once more. */
    async addReopen() {
      await underWay?.client.reopen()
    },
    /** Answers once how the browser's way ended. */
    addResult() {
      const ended = result
      result = undefined
      return ended
    },
    addCancel: cancel,
    close: cancel,
  }
}
