import { withoutMissing } from '../../ground/forms.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import type { CloudPower } from '../clouds/machine.ts'
import { cloudUnreachableText, readyCloudOrigin } from '../clouds/my-cloud.ts'
import { otherOwnClouds } from '../clouds/own-clouds.ts'
import { type CloudHomeGrant, parsePairingGrant } from '../clouds/pairing-grant.ts'
import type { AccountCore, Held } from './account-core.ts'
import type { CodeAllowance, CodeFor } from './code-allowance.ts'
import { CloudRequestFailure } from './service-requests.ts'

/** What became of an ended Cloud, whose files its owner may still take home. */
export type CloudExport =
  /** It starts for the export alone: ask again later. */
  | { readonly starting: true }
  | { readonly notHeld: true }
  | { readonly deleted: true }
  | { readonly grant: CloudHomeGrant }

interface Wanted {
  readonly route: string
  readonly body?: object
  /** The only address that the code may be for. */
  readonly origin: string
  readonly who: CodeFor | undefined
  /** Fails with what the service's refusal means here. */
  readonly refused: (failure: unknown) => Promise<never> | never
}

/** Codes that open a Cloud once, and the waking of My Cloud. Whoever asks gets the code; nothing else ever holds it. */
export function createOpening(
  core: AccountCore,
  { refresh, codes }: { readonly refresh: () => Promise<CloudAccountState>; readonly codes: CodeAllowance },
) {
  const { clock, t } = core

  /** My Cloud, once it can be opened. */
  function homeTarget() {
    const origin = readyCloudOrigin(core.state())
    return origin === undefined ? undefined : { origin }
  }

  /** Whether My Cloud sleeps, by the service's last word. */
  const power = (): CloudPower | undefined => core.published().machine?.power

  /** The service says by its own clock until when a code lasts. */
  function readGrant(answer: unknown, origin: string): CloudHomeGrant | undefined {
    const ahead = core.ahead()
    const grant = parsePairingGrant(answer, origin, clock.now() - ahead)
    return grant && { ...grant, expiresAt: grant.expiresAt + ahead }
  }

  async function grantFor(
    held: Held,
    { route, body, origin, who = 'click', refused }: Wanted,
  ): Promise<CloudHomeGrant> {
    async function ask() {
      const answer = await core.post(held, route, body).catch(refused)
      const grant = readGrant(answer, origin)
      if (!grant) throw new Error('Invalid Cloud pairing response.')
      return grant
    }
    return codes.spend(held.grant.account.id, who, ask)
  }

  async function pairMyCloud(who?: CodeFor): Promise<CloudHomeGrant> {
    const held = core.held()
    const origin = homeTarget()?.origin
    if (!held || !origin) throw new Error(t('native.cloud.notReady'))
    return grantFor(held, {
      route: 'pairing',
      origin,
      who,
      async refused(failure) {
        const { status, opaque, retryAfter } = Object(failure)
        if (status === 429) throw failure
        const why = cloudUnreachableText(await refresh().catch(core.state), origin, t)
        throw why ? Object.assign(new Error(why), withoutMissing({ status, opaque, retryAfter })) : failure
      },
    })
  }

  async function pairOtherCloud(cloudId: string, who?: CodeFor): Promise<CloudHomeGrant> {
    const held = core.held()
    const cloud = otherOwnClouds(core.state().clouds).find(({ id }) => id === cloudId)
    if (!held || !cloud) throw unlisted(cloudId, t('native.cloud.otherGone'))
    const { name, origin } = cloud
    // One that is offline opens, and its own screen says that it doesn't answer.
    if (!origin || !['ready', 'offline'].includes(cloud.status)) {
      throw new Error(t('native.cloud.otherNotReady', { name }))
    }
    return grantFor(held, {
      route: 'pairing',
      body: { cloudId },
      origin,
      who,
      refused: refusal({
        gone: t('native.cloud.otherNoLongerYours', { name }),
        notRunning: t('native.cloud.otherNotRunning', { name }),
      }),
    })
  }

  async function pairTeam(teamId: string, who?: CodeFor): Promise<CloudHomeGrant> {
    const held = core.held()
    // The last word on a team holds, even when it is being checked.
    const team = core.published().teams?.find(({ id }) => id === teamId)
    if (!held || !team) throw unlisted(teamId, "You're no longer in this team.")
    const { name, machine } = team
    if (machine?.status !== 'ready' || !machine.origin) throw new Error(`${name} isn't ready to open yet.`)
    return grantFor(held, {
      route: `teams/${encodeURIComponent(teamId)}/pairing`,
      origin: machine.origin,
      who,
      refused: refusal({ gone: `You're no longer in ${name}.`, notRunning: `${name} isn't running right now.` }),
    })
  }

  /** What is listed but can't be read is still the person's, though no code can be had for it. */
  const unlisted = (id: string, words: string) =>
    core.state().unread?.includes(id) ? new Error('listed in a way that this app can’t read') : gone(words)

  const refusal = (words: { gone: string; notRunning: string }) => (failure: unknown) => {
    const { status, opaque } = Object(failure)
    if (status === 404 && !opaque) {
      refresh().catch(() => {})
      throw gone(words.gone)
    }
    throw status === 409 ? new Error(words.notRunning) : failure
  }

  return {
    homeTarget,
    power,
    setWaking: core.setWaking,
    /** Starts My Cloud if it sleeps. Answers the service's word once the state has it, too. */
    async wakeHome(): Promise<'awake' | 'waking' | undefined> {
      const held = core.held()
      if (!held || !power() || power()?.state === 'awake') return undefined
      const answer = await core.post(held, 'wake').catch(() => undefined)
      await refresh().catch(() => {})
      const { state } = Object(answer)
      return state === 'awake' || state === 'waking' ? state : undefined
    },
    /** A code for My Cloud, or for another Cloud of the person's own. */
    pairHome: (cloudId?: string | null, who?: CodeFor) =>
      cloudId == null ? pairMyCloud(who) : pairOtherCloud(cloudId, who),
    pairTeam,
    /** Asks for what an ended Cloud of this account's still holds. Its address is for the caller to judge. */
    async exportHome({ installation }: { readonly installation?: string } = {}): Promise<CloudExport> {
      const held = core.held()
      if (!held) throw new Error('Sign in to Zelk Cloud first.')
      try {
        const answer = await core.post(held, 'export', installation ? { installation } : {})
        const { cloudContractVersion, state, origin } = Object(answer)
        if (cloudContractVersion === 1 && state === 'starting') return { starting: true }
        const safe = typeof origin === 'string' && origin.startsWith('https://')
        const grant = safe && readGrant(answer, origin)
        if (!grant) throw new Error('Invalid Cloud export response.')
        return { grant }
      } catch (error) {
        // Whoever hears that it is deleted never asks again: a page from in between doesn't say so.
        const status = error instanceof CloudRequestFailure && !error.opaque ? error.status : undefined
        if (status === 409) return { notHeld: true }
        if (status === 410) return { deleted: true }
        throw error
      }
    },
  }
}

/** What an ended Cloud still holds goes to another computer of the person's. */
export const isForAnother = (error: unknown): boolean =>
  error instanceof CloudRequestFailure && !error.opaque && error.status === 403

/** Whoever hears it drops the Cloud: it isn't the person's any more. */
const gone = (message: string) => Object.assign(new Error(message), { gone: true as const })
