import type { Desk } from '../../../platform/desk.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { agrees } from '../../ground/agrees.ts'
import { type Clock, isWithin, realClock, wait } from '../../ground/clock.ts'
import { isRecord } from '../../ground/forms.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { chosenOf } from '../by-hand.ts'
import type { ScreenStatus } from '../computer-control/screen/screen-status.ts'
import type { ComputerSharing, SharingState } from '../computer-sharing.ts'
import type { Folders } from '../grants/folders.ts'
import type { ActivityLog } from '../shown/activity-log.ts'
import type { LendingBoxes } from '../shown/boxes.ts'
import { foreignText } from '../shown/foreign-text.ts'
import type { OwnRefusal } from './lend-own.ts'
import type { Wish } from './wish.ts'

const ASKED_MS = 30_000
/** One that is off would keep all others out of sight. */
const LISTED_MS = 3_000
const NAME_MOST = 60
const SHOWN_ACTIVITY = 50
/** What the switch lends. Folders and commands are chosen in Settings. */
const AT_FIRST = { folders: [], terminal: false, computer: true } as const

/** What a server's switch shows, wherever it stands. */
type LendComputerView = { readonly name: string } & (
  | { readonly lendable: false; readonly why: OwnRefusal | 'settings' }
  | {
      readonly lendable: true
      readonly on: boolean
      readonly connected: boolean
      readonly paused: boolean
      /** Why apps and screen can't be used here now. */
      readonly screen?: NonNullable<ScreenStatus['reason']>
    }
)

interface ServerLendingNeeds {
  readonly sharing: ComputerSharing
  readonly boxes: Pick<LendingBoxes, 'chooseFolder' | 'confirmServerAccess'>
  readonly folders: Pick<Folders, 'check'>
  readonly activity: Pick<ActivityLog, 'list'>
  readonly desk: Pick<Desk, 'ask'>
  window(): AppWindow | undefined
  /** The saved places. */
  places(): readonly RemoteEntry[]
  /** Whether the person saved it by hand, and no Cloud's rule lends to it. */
  isCandidate(place: RemoteEntry): boolean
  /** Whether servers may be lent to that aren't the person's own. */
  othersAllowed(): Promise<boolean>
  /** The one on screen. */
  shown(): RemoteEntry | undefined
  /** Settings, where it is chosen what a server may use. */
  openSettings(id: string): unknown
  readonly wish: Wish
  /** Apps and screen. Missing until something here can control them. */
  readonly screen?: {
    status(): Promise<ScreenStatus>
    /** Has the system ask the person for what is missing. */
    allow(): Promise<unknown>
  }
  readonly clock?: Clock
  readonly t: NativeText
  log(line: string): void
}

/** What the person lets servers use that they saved by hand: by a switch, by their choices in Settings, and by a box. */
export function createServerLending(needs: ServerLendingNeeds) {
  const { sharing, boxes, desk, window, isCandidate, othersAllowed, clock = realClock, t } = needs
  const refusals = new Map<string, { readonly origin: string; readonly at: number; readonly why: OwnRefusal | null }>()
  const boxesOpen = new Map<string, Promise<boolean>>()
  /** By place: whether another page came meanwhile. The one before it may have been the pairing page. */
  const offering = new Map<string, boolean>()

  function saved(id: unknown): RemoteEntry {
    const place = needs.places().find((one) => one.id === id)
    if (!place) throw new Error('This server is no longer connected')
    return place
  }

  /** Why a server isn't the person's own; nothing when it is. */
  async function refusalOf(place: RemoteEntry): Promise<OwnRefusal | null> {
    if (!isCandidate(place)) return place.team ? 'team' : 'cloud'
    if (sharing.state(place.id).own) return null
    const known = refusals.get(place.id)
    if (known?.origin === place.origin && isWithin(ASKED_MS, known.at, clock.now())) return known.why
    const why = await sharing.ownRefusal(place)
    refusals.set(place.id, { origin: place.origin, at: clock.now(), why })
    return why
  }
  const isOwn = async (place: RemoteEntry) => (await refusalOf(place)) === null

  async function requireOwn(place: RemoteEntry) {
    const why = await refusalOf(place)
    // It is off, or this app isn't signed in there any more.
    if (why) throw new Error(t(why === 'unreachable' ? 'native.lend.silentServer' : 'native.lend.notOwnServer'))
  }

  /** Answers whether the server is the person's own. */
  async function requireOwnOrAllowed(place: RemoteEntry): Promise<boolean> {
    const own = await isOwn(place)
    if (!own && !(await othersAllowed())) throw new Error(t('native.lend.sharingOff'))
    return own
  }

  const isLent = ({ id }: RemoteEntry) => {
    const { enabled, own } = sharing.state(id)
    return enabled && own === true
  }
  /** One that has more by now keeps it. */
  async function lendAtFirst(place: RemoteEntry) {
    if (!isLent(place)) await sharing.lendOwn(saved(place.id), AT_FIRST)
  }

  /** Anybody can call a server "My Cloud", so its address stands there, too. */
  function letsUse({ name, origin }: RemoteEntry, to: 'lend.own' | 'dialog.share', yes: string) {
    const question = {
      kind: 'question' as const,
      message: t(`native.${to}.title`, { name: foreignText(name, NAME_MOST) }),
      detail: t(`native.${to}.detail`, { origin }),
      buttons: [t(`native.${to}.${yes}`), t('native.dialog.share.notNow')],
    }
    return agrees(desk, question, window())
  }

  /** Lends to a server once the person says yes. While they are asked, whoever wants the same has their answer. */
  async function lendIfAllowed(place: RemoteEntry): Promise<boolean> {
    if (isLent(place)) return true
    const open = boxesOpen.get(place.id)
    if (open) return open
    const answer = (async () => {
      const isAllowed = await letsUse(place, 'lend.own', 'allow')
      if (isAllowed) await lendAtFirst(place)
      return isAllowed
    })().finally(() => boxesOpen.delete(place.id))
    boxesOpen.set(place.id, answer)
    return answer
  }

  async function screenProblem() {
    if (!needs.screen) return 'unsupported'
    const status = await needs.screen.status().catch(() => undefined)
    return status && !status.ready ? status.reason : null
  }

  async function view(place: RemoteEntry): Promise<LendComputerView> {
    const { id, name } = place
    const why = await refusalOf(place)
    if (why) {
      const isForSettings = isCandidate(place) && (await othersAllowed())
      return { name, lendable: false, why: isForSettings ? 'settings' : why }
    }
    const { enabled: on, connected, problem } = sharing.state(id)
    const paused = sharing.paused() || problem === 'paused'
    const screen = on ? await screenProblem() : null
    return { name, lendable: true, on, connected, paused, ...(screen && { screen }) }
  }

  return {
    /** What Settings ask for. */
    async state(id: unknown): Promise<SharingState> {
      const place = saved(id)
      const own = await requireOwnOrAllowed(place)
      return { ...sharing.state(place.id), ...(own && { own }) }
    },
    chooseFolder: async () => (await boxes.chooseFolder(t('native.picker.shareFolder'))) ?? null,
    revoke: (id: unknown) => sharing.revoke(saved(id)),
    async activity(id: unknown) {
      const place = saved(id)
      await requireOwnOrAllowed(place)
      return needs.activity.list(SHOWN_ACTIVITY, place.origin)
    },
    /** Lends what the person chose, once they have seen all of it in a box. Null when they change their mind. */
    async save(id: unknown, input: unknown): Promise<SharingState | null> {
      const place = saved(id)
      const reviewed = (await requireOwnOrAllowed(place)) ? undefined : await sharing.identity(place)
      const chosen = isRecord(input) ? input : {}
      const lent = isLent(place) ? sharing.state(place.id).folders : []
      const access = chosenOf(chosen, await needs.folders.check(chosen.folders ?? [], { homeEdits: true, lent }))
      if (!(await boxes.confirmServerAccess(place, access))) return null
      const still = saved(id)
      return reviewed
        ? sharing.save(still, access, reviewed, { homeEdits: true })
        : sharing.lendOwn(still, access, { homeEdits: true })
    },
    /** All that are the person's own, as far as they say so soon. Those that are lent to needn't. */
    async servers() {
      const candidates = needs.places().filter(isCandidate)
      const late = wait(clock, LISTED_MS)
      const own = await Promise.all(candidates.map((place) => Promise.race([isOwn(place), late])))
      return candidates
        .filter((_, at) => own[at])
        .map(({ id }) => {
          const { enabled, connected } = sharing.state(id)
          return { id, enabled, connected, paused: sharing.paused() }
        })
    },
    async allow(id: unknown): Promise<SharingState | null> {
      const place = saved(id)
      await requireOwn(place)
      return (await lendIfAllowed(place)) ? sharing.state(place.id) : null
    },
    pause: () => sharing.pause(),
    resume: () => sharing.resume(),

    saved,
    view,
    /** By the switch. A server's own page could press that by itself: then the person is asked first. */
    async set(place: RemoteEntry, on: boolean, { isItsPage }: { readonly isItsPage: boolean }) {
      if (on) {
        await requireOwn(place)
        await (isItsPage ? lendIfAllowed : lendAtFirst)(place)
      } else if (await isOwn(place)) sharing.revoke(place)
      return view(place)
    },
    async choose(place: RemoteEntry): Promise<boolean> {
      const isLent = (await isOwn(place)) && sharing.state(place.id).enabled
      if (isLent) await needs.openSettings(place.id)
      return isLent
    },
    async allowScreen(place: RemoteEntry) {
      if ((await isOwn(place)) && sharing.state(place.id).enabled) await needs.screen?.allow()
      return view(place)
    },

    /** A server's page has loaded: it is lent to if the person wished for that as they added it. Never fails. */
    async offer(place: RemoteEntry) {
      if (offering.has(place.id)) {
        offering.set(place.id, true)
        return
      }
      do {
        offering.set(place.id, false)
        try {
          await offerTo(place)
        } catch (error) {
          needs.log(`computer sharing offer: ${reasonOf(error)}`)
        }
      } while (offering.get(place.id))
      offering.delete(place.id)
    },
  }

  async function offerTo(place: RemoteEntry) {
    const isShown = () =>
      needs.shown()?.id === place.id && URL.parse(window()?.page.url() ?? '')?.origin === place.origin
    const offered = await sharing.ownOffer(place)
    if (offered && needs.wish.take(place) && isShown()) await lendAtFirst(place)
    if (offered !== false || !(await othersAllowed())) return
    const found = await sharing.observe(place)
    if (!found || !isShown()) return
    const chooses = await letsUse(place, 'dialog.share', 'choose')
    sharing.decline(place, found)
    if (chooses) await needs.openSettings(place.id)
  }
}
export type ServerLending = ReturnType<typeof createServerLending>
