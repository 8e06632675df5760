import { cleanEmail } from '../../ground/clean-email.ts'
import { succeeds } from '../../ground/steps.ts'
import { createTurns } from '../../ground/turns.ts'
import { type AccountNeeds, createAccountCore } from './account-core.ts'
import { companionAccountCleanupPending, withAuthenticatedAccount } from './account-fields.ts'
import {
  type CompanionAccountState,
  type ConnectorStatus,
  companionAccountState,
  unavailableSentence,
} from './account-state.ts'
import { createAddressChecks } from './address-checks.ts'
import { createAddressHold, currentNeed, isUnneeded } from './address-hold.ts'
import type { ControlPlaneClient } from './control-plane-client.ts'
import { isRefused, sentenceOf } from './control-plane-error.ts'
import { createLeaving } from './leaving.ts'
import { createProvisioning } from './provisioning.ts'
import { createRetries } from './retries.ts'

const FIRST_REVIEW_MS = 120_000
const REVIEW_MS = 900_000

/** Signs this computer in at the control plane, and holds the address by which phones reach it from anywhere. */
export interface CompanionAccountService {
  state(): Promise<CompanionAccountState>
  /** Fails with a sentence for the person, as does a code that isn't taken. */
  requestCode(email: unknown): Promise<CompanionAccountState>
  verifyCode(email: unknown, code: unknown): Promise<CompanionAccountState>
  retry(): Promise<CompanionAccountState>
  /** The person is about to pair a phone: the address is there afterwards, if one can be had. */
  prepare(): Promise<CompanionAccountState>
  /** Before the stored address is served again: it may be gone since. */
  checkStoredAddress(): Promise<void>
  connectorChanged(status: ConnectorStatus): void
  signOut(): Promise<CompanionAccountState>
  /** Goes on where the last launch ended. */
  restore(): Promise<CompanionAccountState>
  dispose(): void
}

export function createCompanionAccountService({
  client,
  ...needs
}: AccountNeeds & {
  /** Without one, there is no secure address. */
  readonly client: ControlPlaneClient | undefined
}): CompanionAccountService {
  return client ? serviceWith({ ...needs, client }) : serviceWithout(needs)
}

function serviceWith(needs: AccountNeeds & { readonly client: ControlPlaneClient }): CompanionAccountService {
  const core = createAccountCore(needs)
  const { client, clock, random, onDemand, health, readCredentials, updateCredentials, log } = core
  const retries = createRetries({
    clock,
    random,
    retry: () => void succeeds(inTurn(onDemand ? hold.retry : setUp)),
    log,
  })
  const provision = createProvisioning(core, {
    retries,
    isUnneeded: async () => isUnneeded(await currentNeed(core)),
  })
  const { leave, forget } = createLeaving(core)
  const checks = createAddressChecks(core, { retries, renew: setUp })
  const hold = createAddressHold(core, { retries, checks, setUp })
  const isLeaving = () => companionAccountCleanupPending(readCredentials())
  /** What changes account or address is done one after another. */
  const { inTurn } = createTurns()
  let nextReview: (() => void) | undefined
  let isDisposed = false

  const thenState = (work: () => Promise<unknown>) => inTurn(() => work().then(core.state))

  /** Goes on with the stored account from wherever it was left: also with its end. */
  async function setUp({ isGone = false } = {}) {
    const account = core.account()
    if (!account) return core.show(undefined)
    const { email, userId: id, accountToken } = account
    core.show({ status: 'connecting', email })
    core.letIn()
    const wasLeaving = isLeaving()
    try {
      await core.requireHealth()
      await (wasLeaving ? leave() : provision({ accountToken, user: { id, email } }, { isGone }))
    } catch (error) {
      core.failed(error, email)
      if (!wasLeaving) retries.after(error)
    }
  }

  function reviewAfter(ms: number) {
    nextReview?.()
    nextReview = clock.after(ms, () => {
      reviewAfter(REVIEW_MS)
      if (!core.isTurnedAway()) void succeeds(inTurn(() => review({ atLaunch: false })))
    })
  }

  async function review({ atLaunch }: { readonly atLaunch: boolean }): Promise<boolean> {
    if (onDemand) return hold.review({ atLaunch })
    if (!atLaunch || core.access()) return checks.lookIfDue({ atLaunch })
    await setUp()
    return true
  }

  return {
    async state() {
      await health.recent()
      return core.state()
    },

    requestCode: (address) =>
      thenState(async () => {
        const email = cleanEmail(address) ?? ''
        try {
          await core.requireHealth()
          await client.requestOTP(email)
        } catch (error) {
          throw notTaken(error, email)
        }
        core.showCode({ status: 'signed-out', email })
      }),

    verifyCode: (address, code) =>
      thenState(async () => {
        core.asked()
        const email = cleanEmail(address) ?? ''
        core.show({ status: 'connecting', email })
        const signIn = await core
          .requireHealth()
          .then(() => client.verifyOTP(email, code))
          .catch((error) => {
            core.show(undefined)
            throw notTaken(error, email)
          })
        const { accountToken, user } = signIn
        const before = core.account()
        /** Who comes back in the middle of a sign-out ends it with that. */
        const endsSignOut = before?.userId === user.id && isLeaving()
        let isStored = false
        try {
          if (before && before.userId !== user.id)
            await leave().catch((error) => {
              // That account takes no word from here any more. It must not keep this one out.
              if (!isRefused(error)) throw error
              return forget()
            })
          await updateCredentials((document) =>
            withAuthenticatedAccount(document, { accountToken, user, preserveCleanupPending: endsSignOut }),
          )
          isStored = true
          core.letIn()
          reviewAfter(REVIEW_MS)
          await (endsSignOut ? leave() : provision(signIn))
        } catch (error) {
          if (!isStored) await succeeds(client.signOut(accountToken))
          if (isStored) core.failed(error, user.email)
          else core.show(core.failure(error, before?.email ?? email))
          if (isStored) retries.after(error)
        }
      }),

    retry: () =>
      thenState(async () => {
        core.asked()
        await setUp()
      }),
    prepare: () => thenState(hold.prepare),

    checkStoredAddress: () =>
      inTurn(async () => {
        const mayLook = !isDisposed && !core.isTurnedAway() && core.companionIsOn()
        if (mayLook && core.isCheckDue()) await checks.look()
      }),

    connectorChanged(status) {
      const isOut = checks.connectorIs(status)
      if (isOut && !isDisposed && !core.isTurnedAway()) void succeeds(inTurn(checks.lookInOutage))
    },

    signOut: () =>
      thenState(async () => {
        retries.reset()
        const account = core.account()
        if (!account) return forget()
        const { email } = account
        core.showCode(undefined)
        core.show({ status: 'connecting', email })
        const isSecondTry = isLeaving()
        await leave().then(
          () => health.heard(true),
          (error) => {
            // An account that is gone would hold this computer for ever.
            if (isSecondTry && isRefused(error)) return forget()
            core.show(core.failure(error, email))
          },
        )
      }),

    restore: () =>
      thenState(async () => {
        // Whoever never signed in has no use for any of it.
        if (!core.account()) return
        reviewAfter(FIRST_REVIEW_MS)
        if (!(await health.ask())) return
        if (isLeaving()) return setUp()
        await core.clientInstanceId()
        if (!(await review({ atLaunch: true }))) core.show(undefined)
      }),

    dispose() {
      isDisposed = true
      retries.reset()
      nextReview?.()
    },
  }

  /** A code was not sent or not taken, which says nothing of an account that is stored. */
  function notTaken(error: unknown, email: string) {
    core.showCode(core.failure(error, email, 'signed-out'))
    return new Error(sentenceOf(error))
  }
}

/** Where no control plane is named, all the rest of the phone link works. */
function serviceWithout({ readCredentials, connector, companionIsOn }: AccountNeeds): CompanionAccountService {
  const state = async () =>
    companionAccountState({
      ...{ isConfigured: false, isHealthy: false, document: readCredentials(), phase: undefined },
      ...{ connector: connector.status(), isOn: companionIsOn(), onDemand: true },
    })
  const fail = async () => {
    throw new Error(unavailableSentence)
  }
  return {
    ...{ state, retry: state, prepare: state, restore: state, requestCode: fail, verifyCode: fail },
    async checkStoredAddress() {},
    connectorChanged() {},
    async signOut() {
      await connector.stop()
      return state()
    },
    dispose() {},
  }
}
