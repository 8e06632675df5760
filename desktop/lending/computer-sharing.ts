import { CloudAsleepError } from '../cloud/clouds/power-gate.ts'
import type { LentNow } from '../files-sync/lent-copies/lending.ts'
import type { RemoteEntry } from '../ground/saved-places/environments.ts'
import { createAsking } from './asks/asking.ts'
import { lendingByHand } from './by-hand.ts'
import { createAutomaticPass } from './grants/automatic-pass.ts'
import { isByHand } from './grants/grant.ts'
import type { SharedFolder } from './job.ts'
import { createLendingCore } from './lending-core.ts'
import { LendingFailure } from './loop/lending-request.ts'
import type { Status } from './loop/loops.ts'
import type { LendingNeeds } from './needs.ts'
import { lendingToOwn } from './own-servers/lend-own.ts'

/** What a server may use, as Settings show it. */
export interface SharingState extends Status {
  readonly enabled: boolean
  readonly folders: readonly SharedFolder[]
  readonly terminal: boolean
  readonly computer: boolean
  readonly own?: true
  readonly paused?: true
}

/** "unsupported": by the Cloud. */
type LinkState = 'unsupported' | 'on' | 'connecting'

/** What a Cloud of the person's own may use. */
export interface CloudLendingState extends Status {
  readonly enabled: boolean
  readonly folders: readonly SharedFolder[]
  readonly screen: boolean
  readonly terminal: boolean
  readonly internet: boolean
  readonly chrome: boolean
  /** The way there of its browsers, while the Cloud is connected and there can be one. */
  readonly link?: LinkState | undefined
  readonly chromeLink?: LinkState | undefined
  /** A job of its bots runs here. */
  readonly busy: boolean
}

/** What the person lends to a Cloud from the page of their folders. */
interface CloudInput {
  readonly folders?: unknown
  readonly screen?: boolean
  readonly internet?: boolean
  readonly chrome?: boolean
  readonly terminal?: boolean
}

const NOTHING_LENT = {
  ...{ enabled: false, folders: [], screen: false, terminal: false },
  ...{ internet: false, chrome: false, busy: false },
}

export type ComputerSharing = ReturnType<typeof createComputerSharing>

/**
 * Lends this computer: to the person's own Clouds by itself, and to servers once the person allows it. One pause holds all
 * of that, for as long as they like. Nothing is asked of anybody before `start`.
 */
export function createComputerSharing(needs: LendingNeeds) {
  const { places, ownClouds, myCloud, signIn, t } = needs
  const core = createLendingCore(needs, {
    secretsOpened() {
      if (isStarted) void settleAll()
    },
  })
  const { grants, loops, folders, lendsTerminal } = core
  let isStarted = false
  let isForOthers = false
  /** What the last pass left behind. */
  let passed: string | undefined

  /** The sign-in, when it vouches for this very place now. */
  const verified = (place: RemoteEntry) => {
    const known = signIn(place)
    return known?.status === 'connected' && known.accountId && known.origin === place.origin ? known : undefined
  }
  const pass = createAutomaticPass({
    grants,
    folders,
    home: needs.home,
    ownClouds,
    myCloud,
    verified,
    screen: core.readScreen,
    isLent: () => places().some(({ id }) => grants.grant(id)?.enabled === true),
    lendsTerminal,
    goOn: (place) => core.settle(place),
    async lend(place, lent, still) {
      const newest = grants.begin(place.id)
      await core.lend(place, { ...lent, ...bound(place) }, { still: () => newest() && still(), mayAsk: false })
    },
    log: needs.log,
  })
  const asking = createAsking(core, { clouds: () => ownClouds().filter(verified), resume, needs })

  /** For whom a Cloud's grant is. A machine that was met before stays the one. */
  function bound(place: RemoteEntry) {
    const { accountId = null } = verified(place) ?? {}
    if (!accountId) throw new LendingFailure('Open My Cloud first.', { problem: 'connect-first' })
    const { enabled, cloud, sessionId = null, environmentId = null } = grants.grant(place.id) ?? {}
    const isKnown = enabled && cloud?.accountId === accountId && cloud.origin === place.origin
    const machine = isKnown ? { sessionId, environmentId } : { sessionId: null, environmentId: null }
    return { ...machine, cloud: { accountId, origin: place.origin } }
  }

  /** One that fails may do so by a folder that has become something else, which only a pass takes back. */
  const isServed = ({ id }: RemoteEntry) => loops.runs(id) && loops.status(id).error === undefined
  /** Whose Clouds are lent what, as far as the sign-in decides that; nothing while one of them isn't served. */
  function lentToOwn(): string | undefined {
    const own = ownClouds().filter(verified)
    if (!own.every(isServed)) return undefined
    return JSON.stringify(own.map((place) => [place.id, verified(place)?.accountId, grants.grant(place.id)?.id]))
  }

  /** Every place goes on, waits or ends as it should now. The person's own Clouds begin with a pass. */
  function settlePlaces() {
    const own = new Set(ownClouds().flatMap((place) => (verified(place) ? place.id : [])))
    for (const place of places()) {
      const grant = grants.grant(place.id)
      if (grant && (isForOthers || !isByHand(grant))) core.settle(place, { starts: !own.has(place.id) })
    }
    asking.follow()
    core.changed()
  }
  async function settleAll() {
    settlePlaces()
    await pass.run()
    passed = lentToOwn()
  }
  async function resume() {
    if (core.isClosed() || !grants.paused()) return
    const goesOn = grants.resume()
    asking.changed()
    if (goesOn) await settleAll()
    else core.changed()
  }

  const state = (id: string): SharingState => {
    const { enabled = false, folders = [], terminal = false, computer = false, own } = grants.of(id) ?? {}
    const ours = own && { own, ...(grants.paused() && { paused: true as const }) }
    const { reason } = grants.grant(id)?.stopped ?? {}
    const ended = reason && reason !== 'you' && { problem: reason }
    return { enabled, folders, terminal, computer, ...ours, ...loops.status(id), ...ended }
  }

  function cloudState(place: RemoteEntry | undefined): CloudLendingState {
    const grant = place && grants.grant(place.id)
    const status = place ? loops.status(place.id) : { connected: false }
    if (!place || !grant?.cloud) return { ...NOTHING_LENT, ...status }
    const { enabled, folders, computer, terminal, internet = true, chrome = false } = grant
    const linkFor = (what: 'deviceLink' | 'myChromeLink'): LinkState => {
      if (!core.servers.takes(place.id).has(what)) return 'unsupported'
      return core.links.isOpen(place.id) ? 'on' : 'connecting'
    }
    const isThere = enabled && status.connected && needs.link !== undefined
    return {
      enabled,
      folders,
      screen: computer,
      terminal: enabled && terminal,
      internet,
      chrome: enabled && chrome,
      ...(isThere && internet && { link: linkFor('deviceLink') }),
      ...(isThere && chrome && { chromeLink: linkFor('myChromeLink') }),
      busy: loops.busy()?.place === place.id,
      ...status,
    }
  }

  return {
    ...lendingByHand(core, state),
    ...lendingToOwn(core, state),
    state,
    cloudState,

    /** Once at a launch. `others`: whether servers that are neither Clouds nor the person's own may be lent to. */
    async start({ others = true } = {}) {
      await grants.ready
      await needs.botBrowsers?.settleFormer(grants.accounts())
      if (core.isClosed()) return
      isStarted = true
      isForOthers = others
      await settleAll()
    },
    /** The sign-in, the service's word on a Cloud or the saved places may be others now. */
    cloudChanged() {
      if (core.isClosed() || !isStarted) return
      core.gates.changed()
      // The service is asked every few minutes, and mostly says the same. A pass looks at disks.
      if (passed !== undefined && passed === lentToOwn()) settlePlaces()
      else void settleAll()
    },
    /** Computer control may work by now, or not any more. */
    async screenChanged() {
      asking.changed()
      if (isStarted) await pass.run()
    },
    /** The app quits. Everything stays lent, and no server hears of it. */
    close() {
      core.close()
      asking.close()
      pass.callOff()
      needs.botBrowsers?.stopAll()
    },

    paused: grants.paused,
    /** Ends all work for the person's Clouds and servers at once, and lasts until `resume`. Tries again what wasn't saved. */
    pause() {
      if (core.isClosed() || (grants.paused() && !grants.isPauseUnsaved())) return
      needs.botBrowsers?.stopAll()
      for (const place of places()) {
        const grant = grants.grant(place.id)
        if (!grant || isByHand(grant)) continue
        if (loops.runs(place.id)) core.leave(place)
        loops.stop(place.id, { connected: false, problem: 'paused' })
      }
      grants.pause()
      asking.changed()
      core.changed()
    },
    resume,

    /** Whether the person lets their Clouds run commands here. They may until the person says no. */
    terminalOn: () => grants.terminal() !== false,
    /** The same for one Cloud. Its grant hears of it only once no pause holds it and the sign-in vouches for it. */
    lendsTerminal,
    /** Fails when the choice can't be saved; then nothing changes. */
    async lendTerminal(on: boolean) {
      if (core.isClosed() || grants.terminal() === on) return
      grants.chooseTerminal(on)
      asking.changed()
      for (const { id } of on ? [] : places()) {
        const grant = grants.grant(id)
        if (grant?.cloud && grant.terminal) loops.stop(id)
      }
      core.changed()
      await settleAll()
    },

    /** Lends a Cloud what the person chose for it. A newer change of the same place wins. */
    async saveCloud(place: RemoteEntry, input: CloudInput): Promise<CloudLendingState> {
      const still = grants.begin(place.id)
      if (core.isClosed()) throw new LendingFailure('Lending is unavailable while the app is closing.')
      bound(place)
      const lent = {
        folders: await folders.check(input.folders ?? [], {
          homeEdits: true,
          lent: grants.grant(place.id)?.folders ?? [],
        }),
        terminal: input.terminal === true,
        computer: input.screen === true,
        internet: input.internet === true,
        chrome: input.chrome === true,
      }
      if (lent.folders.length === 0 && !lent.terminal && !lent.computer && !lent.internet && !lent.chrome)
        throw new LendingFailure(t('native.lend.chooseCapability'))
      // One that sleeps, or that this app isn't signed in to, is met later.
      const met = core.gates.asleep(place) ? undefined : await core.servers.ofCloud(place).catch(unlessLater)
      if (still()) await core.lend(place, { ...lent, ...bound(place), ...met }, { still, mayAsk: true })
      return cloudState(place)
    },
    /** Lends a Cloud the person's own browser, or no more. All else stays as it is. */
    async lendChrome(place: RemoteEntry, on: boolean) {
      const still = grants.begin(place.id)
      const grant = grants.grant(place.id)
      if (!grant?.enabled || !grant.cloud)
        throw new LendingFailure('Open My Cloud first.', { problem: 'connect-first' })
      const { id, secret, ...lent } = grant
      await core.lend(place, { ...lent, chrome: on }, { still, mayAsk: true })
    },
    /** Takes one folder back. Nobody needs to vouch for the Cloud: it only gets less than before. */
    async takeBack(place: RemoteEntry, folder: string) {
      const still = grants.begin(place.id)
      const grant = grants.grant(place.id)
      if (!grant?.enabled) return
      const { id, secret, ...lent } = grant
      const folders = lent.folders.filter((one) => one.id !== folder)
      await core.lend(place, { ...lent, folders }, { still, mayAsk: true })
    },
    /** Nothing while that can't be told: what ended by itself, as by a sign-out, may go on. */
    lentToCloud(place: RemoteEntry): LentNow | undefined {
      const grant = grants.grant(place.id)
      if (!grant) return { off: true, never: true }
      if (!grant.enabled) return grant.stopped?.reason === 'you' ? { off: true } : undefined
      return {
        lendingId: grant.id,
        folders: grant.folders.map(({ id, path, name, write }) => ({ id, path, name, write })),
        protectedPaths: needs.protectedPaths(),
        ...(grants.paused() && { paused: true }),
      }
    },
    /** Whether the sign-in vouches for a Cloud now, so that it can be lent more. */
    takesMore: (place: RemoteEntry) => verified(place) !== undefined,
    /** Lends the folders in which bots worked that moved to a place, with editing. Fails while that has to wait. */
    async lendProjects(paths: readonly string[], place = myCloud()) {
      if (!place || grants.paused() || !verified(place)) throw new LendingFailure(t('native.lend.moveWaiting'))
      await pass.run(paths, place)
      if (!grants.of(place.id)?.enabled) throw new LendingFailure(t('native.lend.moveNotStarted'))
    },

    /** The person turns lending to a place off. Fails when that can't be saved, and holds for this launch all the same. */
    revoke(place: RemoteEntry): SharingState {
      grants.begin(place.id)
      core.leave(place)
      try {
        grants.end(place.id, 'you')
      } finally {
        core.changed()
      }
      return state(place.id)
    },
    /** The place is no longer one of the person's. */
    forget(place: RemoteEntry) {
      grants.begin(place.id)
      core.leave(place)
      grants.drop(place.id)
      core.changed()
    },
    /** Another account takes over. What this one's Clouds were lent waits for it, and none of them is woken. */
    leaveAccount(accountId: string | undefined) {
      if (!accountId) return
      pass.callOff()
      for (const { id } of places()) if (grants.grant(id)?.cloud?.accountId === accountId) loops.stop(id)
      asking.leave(ownClouds().filter((place) => verified(place)?.accountId === accountId))
      needs.botBrowsers?.stopAll()
      core.changed()
    },
    /** Settles once every server heard what it was told, and nothing more is lent to an account that leaves. */
    async goodbyesDone() {
      await pass.idle()
      await core.goodbyes()
    },

    /** Somebody works on this computer, or browses by way of it. */
    busy: () => loops.busy() !== undefined || places().some(({ id }) => core.links.browses(id)),
    /** Some place may use this computer, whether or not it does now. */
    lendingSomewhere: () =>
      !grants.paused() &&
      places().some(({ id }) => {
        const grant = grants.grant(id)
        return grant?.enabled === true && !isByHand(grant)
      }),
    /** Some Cloud is worked for, or waited for. */
    lendingToCloud: () => places().some(({ id }) => loops.runs(id) && grants.grant(id)?.cloud !== undefined),
    /** The server that is lent to at a saved place. */
    lentAs: (id: string) => grants.of(id)?.environmentId ?? null,
  }
}

function unlessLater(error: unknown): undefined {
  if (Object(error).problem !== 'connect-first' && !(error instanceof CloudAsleepError)) throw error
}
