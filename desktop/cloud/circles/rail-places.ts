import { withoutMissing } from '../../ground/forms.ts'
import { cleanColor } from '../../ground/saved-places/cleaning.ts'
import { isRemote, LOCAL_ID, type RemoteEntry, savedPlace } from '../../ground/saved-places/environments.ts'
import { swatchColor } from '../../ground/saved-places/swatches.ts'
import { type Circle, PENDING, SIGNED_IN } from '../../places/rail/circle.ts'
import type { RailFacts } from '../../places/saving/rail-list.ts'
import { placeReach, type ServerStatus } from '../../places/servers/place-reach.ts'
import type { ProfileRow } from '../../this-computer/workspaces/local-profiles.ts'
import { profilePlace } from '../../this-computer/workspaces/switcher-workspaces.ts'
import { type WaitingAccount, withAccounts } from '../accounts/account-circles.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import type { CloudListEntry } from '../clouds/cloud-list.ts'
import { signedInServers } from '../clouds/cloud-places.ts'
import { cloudSetupProgress, cloudState, olderRelease, stepProgress } from '../clouds/listed-cloud.ts'
import { otherOwnClouds } from '../clouds/own-clouds.ts'
import { isMyCloud, listedLook, placeLook, railPaint } from './place-look.ts'

type Facts = RailFacts<CloudAccountState, WaitingAccount, ProfileRow, ServerStatus>
/** What the service says now. Only a connected account's word counts. */
type Session = Partial<CloudAccountState>

/** True, or missing. */
const only = (is: unknown) => (is ? (true as const) : undefined)

/** Every place that the person can be in, as a circle. */
export const railPlaces = (facts: Facts): readonly Circle[] =>
  withAccounts(placesInUse(facts), { ...facts, email: facts.state?.account?.email })

/** Without those of accounts that wait. */
function placesInUse(facts: Facts): readonly Circle[] {
  const { saved, home, mine, profiles, computerSettling, together, waiting } = facts
  const session: Session = facts.state?.status === 'connected' ? facts.state : {}
  const places = [
    ...inRailOrder(saved.environments.filter(isRemote), { mine, session })
      .filter((place) => !hasLeft(place, { home, mine, session }))
      .map((place) => savedCircle(place, facts, session)),
    ...signedInServers(session.clouds)
      .filter(({ origin }) => !saved.environments.some((place) => isRemote(place) && place.origin === origin))
      .map((server) => signedInCircle(server, session)),
    ...otherOwnClouds(session.clouds).filter(isBeingMade).map(comingCircle),
  ]

  const here = savedPlace(saved, LOCAL_ID)
  if (!here) return places
  const workspaces = profiles.map((profile) =>
    workspaceCircle(profile, here.name, home && together?.profile === profile.id ? together.on : undefined),
  )
  // With a home elsewhere, this computer's own copy is frozen and no place to be in.
  if (home) return [...workspaces, ...places]
  const color = here.color ?? null
  const computer = withoutMissing({
    id: LOCAL_ID,
    name: here.name,
    color,
    kind: 'computer' as const,
    opens: true,
    paint: railPaint(placeLook(here), color),
    active: only(saved.activeId === LOCAL_ID && !workspaces.some(({ active }) => active)),
    attention: only(waiting(LOCAL_ID)),
    settling: computerSettling,
    together: together?.on,
  })
  return [computer, ...workspaces, ...places]
}

/** My Cloud, then what the service lists in its order, then the servers that the person added. */
function inRailOrder(
  places: readonly RemoteEntry[],
  { mine, session: { clouds = [] } }: { mine: string | undefined; session: Session },
) {
  const rank = (place: RemoteEntry) => (isMyCloud(place, mine) ? 0 : place.team || place.cloud ? 1 : 2)
  const position = ({ origin }: RemoteEntry) => {
    const at = clouds.findIndex((cloud) => cloud.origin === origin)
    return at < 0 ? clouds.length : at
  }
  return places.toSorted((a, b) => rank(a) - rank(b) || position(a) - position(b))
}

/** My Cloud's place goes with the last word of it. Without a list nobody has said so, nor with one that is half read. */
function hasLeft(
  place: RemoteEntry,
  { home, mine, session }: { home: string | undefined; mine: string | undefined; session: Session },
): boolean {
  const { clouds, unread = [] } = session
  if (!clouds || unread.length > 0 || !isMyCloud(place, mine) || place.origin === home) return false
  return !clouds.some(({ origin }) => origin === place.origin)
}

function savedCircle(place: RemoteEntry, { mine, together, waiting, reach, offers, saved }: Facts, session: Session) {
  const { id, origin, team } = place
  const listed = session.clouds?.find((cloud) => cloud.origin === origin)
  const atMine = origin === mine
  const kind = isMyCloud(place, mine) || place.cloud ? 'cloud' : team ? 'team' : 'server'
  const machine = atMine ? session.machine : session.teams?.find((one) => one.id === team?.id)?.machine
  const color = cleanColor(place.color) ?? swatchColor(listed?.color ?? null)
  const unpaid = listed
    ? listed.status === 'payment_problem' && listed.role === 'owner'
    : atMine && machine?.status === 'payment-problem'
  const making = machine?.status === 'provisioning' ? stepProgress(machine.setup?.step) : undefined
  const removableCloud = kind === 'cloud' && listed?.removable ? listed.id : undefined

  return withoutMissing({
    id,
    name: place.name,
    color,
    kind: kind as Circle['kind'],
    opens: true,
    paint: railPaint(placeLook(place, { clouds: session.clouds, homeOrigin: mine }), color),
    active: only(id === saved.activeId),
    progress: listed ? cloudSetupProgress(listed) : making,
    attention: only(unpaid || waiting(id)),
    ...(listed && !listed.managed && serverState(listed, session)),
    ended: only(kind === 'cloud' && cloudState(listed) === 'ended'),
    removable: only(removableCloud || kind === 'server'),
    cloudId: removableCloud,
    ...(kind === 'server' && {
      forget: true as const,
      renames: true as const,
      makeHome: only(offers(place)),
      ...(!listed && reachOf(place, reach(id))),
    }),
    together: atMine ? together?.on : undefined,
  })
}

function reachOf({ origin, ssh }: RemoteEntry, status: ServerStatus | undefined) {
  const reach = status && placeReach({ origin, status, tunnelled: ssh !== undefined })
  // The server answers: only its release or its sign-in is the matter.
  const answers = reach === 'needs-update' || reach === 'access-removed'
  return reach && { reach, offline: only(!answers) }
}

function serverState({ status, lastSeenAt, version }: CloudListEntry, { latestVersion: latest }: Session) {
  const update = version && latest && olderRelease(version, latest) ? { version, latest } : undefined
  return { server: true as const, offline: only(status !== 'ready'), lastSeenAt, update }
}

function signedInCircle(server: CloudListEntry, session: Session): Circle {
  const color = swatchColor(server.color)
  return withoutMissing({
    id: SIGNED_IN + server.id,
    name: server.name,
    color,
    kind: 'server' as const,
    opens: false,
    paint: railPaint(listedLook(server), color),
    pairs: only(server.origin),
    ownNetwork: only(!server.origin),
    ...serverState(server, session),
  })
}

const isBeingMade = ({ origin, status }: CloudListEntry) =>
  origin === null && (status === 'checkout' || status === 'setting_up')

function comingCircle(cloud: CloudListEntry): Circle {
  return withoutMissing({
    id: PENDING + cloud.id,
    name: cloud.name,
    color: swatchColor(cloud.color),
    kind: 'cloud' as const,
    opens: true,
    progress: cloudSetupProgress(cloud) ?? 0,
    waiting: only(cloud.status === 'checkout'),
    cloudId: cloud.id,
  })
}

function workspaceCircle(profile: ProfileRow, computer: string, together: boolean | undefined): Circle {
  const { id, name, color, swatch, active, settling } = profile
  return withoutMissing({
    id: profilePlace(id),
    name: name ?? computer,
    color,
    kind: 'computer' as const,
    profile: id,
    named: only(name !== null),
    opens: true,
    paint: { swatch },
    active,
    together,
    settling,
  })
}
