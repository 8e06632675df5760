import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { ScreenStatus } from '../computer-control/screen/screen-status.ts'
import type { ActingBot } from '../loop/job-forms.ts'
import type { Status } from '../loop/loops.ts'
import { type Declined, type Grant, isCloudGrant } from './grant.ts'
import { OWN_HOME } from './servers.ts'
import type { SignIn } from './standing.ts'

/** Who may use this computer, and who does: all that the person is shown of it. */
export interface LendingSummary {
  /** The ids of the places that may. None while it is paused. */
  readonly lending: readonly string[]
  /** Their names. While it is paused, of those that would be able to again. */
  readonly clouds: readonly string[]
  /** Those that don't take this computer yet. */
  readonly waiting: readonly string[]
  readonly problems?: readonly LendingProblem[] | undefined
  /** A Cloud takes this computer for the one that the person types on. */
  readonly typing?: true | undefined
  readonly using: readonly string[]
  readonly bots?: readonly (ActingBot & { readonly cloud: string })[] | undefined
  readonly paused: boolean
  /** The choice to pause, or to go on, isn't saved. */
  readonly pauseError?: string | undefined
  /** Some Cloud may run commands here. */
  readonly terminal: boolean
  /** There are Clouds for which that can be chosen. */
  readonly terminalSwitch: boolean
  /** The ids of the person's own servers that may run commands here. */
  readonly serverCommands?: readonly string[] | undefined
  readonly busy: { readonly env: string; readonly action: string } | null
  readonly screen: ScreenStatus | null
}
export interface LendingProblem {
  readonly name: string
  /** Reads on after "My Cloud can't use this computer:". */
  readonly why: string
}

/** What a summary is made of, as it is now. */
interface LendingView {
  readonly places: readonly RemoteEntry[]
  readonly ownClouds: readonly RemoteEntry[]
  record(place: string): Grant | Declined | undefined
  status(place: string): Status
  isOwnHome(place: RemoteEntry): boolean
  bots(place: string): readonly ActingBot[]
  /** Bytes pass between it and the internet by way of this computer. */
  browses(place: string): boolean
  readonly job: { readonly place: string; readonly action: string } | undefined
  readonly paused: boolean
  readonly isPauseUnsaved: boolean
  lendsTerminal(place: RemoteEntry): boolean
  readonly screen: ScreenStatus | null
  /** My Cloud's. */
  readonly signIn: SignIn | undefined
  readonly t: NativeText
}

export function summaryOf(view: LendingView): LendingSummary {
  const { places, ownClouds, record, status, job, paused, t } = view
  const isOn = ({ id }: RemoteEntry) => {
    const grant = record(id)
    return grant?.id !== undefined && grant.enabled && Boolean(grant.cloud ?? grant.own)
  }
  const on = places.filter(isOn)
  const lent = paused ? [] : on
  const clouds = [...new Set([...ownClouds, ...on.filter(({ id }) => isCloudGrant(record(id)))])]
  const botsAt = ({ id }: RemoteEntry) => (status(id).connected ? view.bots(id) : [])
  const browsing = lent.find(({ id }) => view.browses(id))
  const using = lent.filter((place) => job?.place === place.id || botsAt(place).length > 0 || view.browses(place.id))
  const bots = using.flatMap((place) => botsAt(place).map((bot) => ({ ...bot, cloud: place.name })))
  const isThere = ({ id }: RemoteEntry) => status(id).connected || status(id).problem === 'asleep'
  const commands = lent.flatMap(({ id }) => {
    const grant = record(id)
    return grant?.own && grant.terminal && grant.environmentId ? [grant.environmentId] : []
  })
  const problems = paused ? [] : problemsOf(view, lent)
  const names = (all: readonly RemoteEntry[]) => all.map(({ name }) => name)

  return {
    lending: lent.map(({ id }) => id),
    // While the service is out, a new launch doesn't know which Clouds are the person's own.
    clouds: names(paused ? [...new Set([...ownClouds, ...on])] : lent),
    waiting: names(lent.filter((place) => !isThere(place))),
    ...(problems.length > 0 && { problems }),
    ...(lent.some((place) => isCloudGrant(record(place.id)) && !view.isOwnHome(place) && isThere(place)) && {
      typing: true,
    }),
    using: names(using),
    ...(bots.length > 0 && { bots }),
    paused,
    ...(view.isPauseUnsaved && { pauseError: t('native.lendTray.pauseUnsaved') }),
    terminal: clouds.some(view.lendsTerminal),
    terminalSwitch: clouds.length > 0,
    ...(commands.length > 0 && { serverCommands: commands }),
    busy: job ? { env: job.place, action: job.action } : browsing ? { env: browsing.id, action: 'internet' } : null,
    screen: view.screen,
  }
}

/** The sentence for each word that says why a place can't use this computer. */
const WHY: Readonly<Record<string, string>> = {
  shared: 'native.lendTray.whyShared',
  'not-owner': 'native.lendTray.whyNotOwner',
  'connect-first': 'native.lendTray.whySignIn',
  'machine-changed': 'native.lendTray.whyMoved',
  'not-cloud': 'native.lendTray.whyMoved',
  'not-own': 'native.lendTray.whyMoved',
  'account-changed': 'native.lendTray.whyAccount',
}

function problemsOf(
  { places, record, status, isOwnHome, signIn, t }: LendingView,
  lent: readonly RemoteEntry[],
): LendingProblem[] {
  const sentence = (...words: (string | undefined)[]) =>
    t(words.map((word) => WHY[word ?? '']).find(Boolean) ?? 'native.lendTray.whyUnreachable')
  const away = lent.flatMap(({ id, name }) => {
    const { connected, problem, why, error } = status(id)
    const isProblem = !connected && problem !== 'asleep' && problem !== 'paused' && (problem ?? error) !== undefined
    return isProblem ? [{ name, why: sentence(why, problem) }] : []
  })
  const ended = places.flatMap((place) => {
    const grant = record(place.id)
    if (!isCloudGrant(grant) || grant.enabled) return []
    // Bots that have come home from a server need nothing there.
    const isOver = grant.cloud.accountId.startsWith(OWN_HOME) && !isOwnHome(place)
    const reason = isOver ? undefined : grant.stopped?.reason
    const isTold = reason === 'machine-changed' || reason === 'account-changed'
    return isTold ? [{ name: place.name, why: sentence(reason) }] : []
  })
  const isUnsaved =
    signIn?.status === 'connected' && signIn.origin !== null && !places.some(({ origin }) => origin === signIn.origin)
  const unsaved = { name: t('cloudSetup.myCloud'), why: t('native.lendTray.whyNoServer') }
  return [...away, ...ended, ...(isUnsaved ? [unsaved] : [])]
}
