import { withoutMissing } from '../../ground/forms.ts'
import type { RememberedPlace, TeamOrOwnCloud } from '../../places/start/home-places.ts'
import { isSignInPage } from '../../places/switching/shown-page.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { cloudMachine, myCloudOf } from '../clouds/cloud-places.ts'
import type { CloudMachine } from '../clouds/machine.ts'
import { otherOwnClouds, ownCloud } from '../clouds/own-clouds.ts'
import { sameCloud } from '../clouds/same-cloud.ts'

/** Where the person's bots live, and so what the main window opens. */
export interface Home {
  /** This computer's own page, My Cloud, or the screen on which the person signs in. */
  readonly kind: 'computer' | 'cloud' | 'signin'
  /** My Cloud's. */
  readonly origin?: string
  /** The bots moved to another account's Cloud, and the signed-in one's opens instead. */
  readonly otherAccount?: true
  /** Somebody is signed in, but not the account that the bots moved to. */
  readonly other?: true
  /** With "computer": nobody here can reach the bots, so this computer is an empty workspace. */
  readonly clean?: true
  /** With "computer": its bots moved to a server of the person's own, to which the window goes back. */
  readonly server?: OwnServer
}

export interface OwnServer {
  readonly origin: string | undefined
  readonly name: string
}

/** The Cloud that this computer's bots moved to, as it was kept here. */
export interface KeptCloud {
  readonly origin: string | undefined
  /** Nothing for a move that left only its marker. */
  readonly account: string | undefined
  readonly id?: string | undefined
}

/**
 * What somebody asks the window to open: a Cloud, or a workspace of this computer's own beside My Cloud; nothing for the
 * place remembered from last time.
 */
export type HomeAsk = 'cloud' | TeamOrOwnCloud | { readonly profile: string } | undefined

type HomePlace =
  /** My Cloud. `left` names a team that the person is no longer in, to say so once. */
  { readonly kind: 'cloud'; readonly left?: string | undefined } | OtherPlace
/** A team's Cloud, or another one of the person's own. */
export interface OtherPlace {
  readonly kind: 'team' | 'own'
  readonly id: string
  readonly name: string
  readonly role: string | undefined
  /** None while it has no address. */
  readonly origin: string | undefined
  readonly machine: CloudMachine | undefined
}

type State = CloudAccountState | undefined

function followed(kept: KeptCloud, state: State): KeptCloud {
  const now = state && myCloudOf(state)
  if (!now?.origin || !kept.origin || now.origin === kept.origin) return kept
  if (kept.account !== undefined && kept.account !== state?.account?.id) return kept
  return sameCloud(kept, now) ? { ...kept, origin: now.origin } : kept
}

/** Where this computer's bots moved: a Cloud, or a server of the person's own. */
export type Moved = KeptCloud | { readonly server: OwnServer }

/**
 * Who the window opens as home. The copy that stays on this computer once its bots moved is never shown for it, and
 * never opened for another account: its automations would run twice.
 */
export function homeOf(moved: Moved | undefined, state: State): Home {
  if (!moved) return { kind: 'computer' }
  if ('server' in moved) return { kind: 'computer', server: moved.server }
  const kept = followed(moved, state)
  const { status, account, machine, clouds } = state ?? { status: 'signed-out' }
  const connected = status === 'connected'
  const signedIn = account && status !== 'signed-out' && status !== 'connecting'
  const mine = connected ? machine : undefined

  if (kept.account !== undefined && signedIn && account.id !== kept.account) {
    const ownOpens = mine?.origin !== undefined && !mine.hold && mine.origin !== kept.origin
    return ownOpens
      ? { kind: 'cloud', origin: mine.origin as string, otherAccount: true }
      : { kind: 'signin', other: true }
  }
  // It ended: whoever moved there comes home.
  if (mine?.hold && (!kept.origin || !mine.origin || mine.origin === kept.origin)) return { kind: 'computer' }
  if (!signedIn) return { kind: 'signin' }
  const origin = kept.origin ?? mine?.origin
  if (!origin) return { kind: 'signin' }
  const isOwn = connected && clouds?.some((cloud) => ownCloud(cloud) && cloud.origin === origin)
  if (kept.account === undefined && mine?.origin && mine.origin !== origin && !isOwn)
    return { kind: 'signin', other: true }
  return { kind: 'cloud', origin }
}

/** Where nobody here can reach the bots, an empty workspace is home. A Cloud that only can't be reached now is no such case. */
export function orClean(home: Home, state: State): Home {
  const { kind, other } = home
  if (kind !== 'signin' || state?.message === 'restoring') return home
  const isStranded = other || !state?.account || ['signed-out', 'connecting', 'connected'].includes(state.status)
  return isStranded ? withoutMissing({ kind: 'computer' as const, clean: true as const, other }) : home
}

/** For a line of the log. */
export const inWords = ({ kind, clean, other }: Home) =>
  `${kind}${clean ? ', clean workspace' : ''}${other ? ', another account' : ''}`

/** Which place is meant. Only one that the account lists counts, or one that was saved while it can't be asked. */
export function placeOf(ask: HomeAsk, remembered: RememberedPlace | undefined, state: State): HomePlace {
  const wanted = ask ?? remembered
  if (typeof wanted !== 'object' || !('team' in wanted || 'cloud' in wanted)) return { kind: 'cloud' }
  const saved = savedAs(wanted, remembered)
  // Listed in a way that this app can't read, it is still the person's.
  const isUnread = state?.unread?.includes('cloud' in wanted ? wanted.cloud : wanted.team)
  const isGone = state?.status === 'connected' && !isUnread

  if ('cloud' in wanted) {
    const entry = otherOwnClouds(state?.clouds).find(({ id }) => id === wanted.cloud)
    if (entry) {
      const { id, name, role, origin } = entry
      return { kind: 'own', id, name, role, origin: origin ?? undefined, machine: cloudMachine(entry) }
    }
    if (isGone || !saved.origin) return { kind: 'cloud' }
    return { ...unlisted, kind: 'own', id: wanted.cloud, name: saved.name ?? 'the Cloud', origin: saved.origin }
  }

  const team = state?.teams?.find(({ id, machine }) => id === wanted.team && (machine || !isUnread))
  if (team) {
    const { id, name, role, machine } = team
    return { kind: 'team', id, name, role, origin: machine?.origin, machine: machine ?? undefined }
  }
  if (isGone) return { kind: 'cloud', left: wanted.name ?? saved.name }
  if (!saved.origin) return { kind: 'cloud' }
  return { ...unlisted, kind: 'team', id: wanted.team, name: saved.name ?? 'the team', origin: saved.origin }
}

const unlisted = { role: undefined, machine: undefined }

/** The place as it was remembered, when that is the one that is meant; else as it was asked for. */
function savedAs(wanted: TeamOrOwnCloud, remembered: RememberedPlace | undefined): TeamOrOwnCloud {
  const same = (key: string) => Object(remembered)[key] !== undefined && Object(remembered)[key] === Object(wanted)[key]
  return same('team') || same('cloud') ? (remembered as TeamOrOwnCloud) : wanted
}

/**
 * Where the person was in a place, to come back to after a new sign-in. A place that sent them to its sign-in page by
 * itself names that in the address.
 */
export function routeOf(address: string, origin: string): string | undefined {
  const url = URL.parse(address)
  if (url?.origin !== origin) return undefined
  const next = url.searchParams.get('next')
  if (isSignInPage(address)) return next ? routeOf(new URL(next, origin).href, origin) : undefined
  const route = url.pathname + url.search
  return route === '/' ? undefined : route
}

/** The page of Settings at an address. Each place has the same ones, and says of those that it lacks where they are. */
export function settingsIn(address: string): string | undefined {
  const { pathname = '' } = URL.parse(address) ?? {}
  return pathname.startsWith('/settings') ? pathname : undefined
}
