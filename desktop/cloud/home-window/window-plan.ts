import { withoutMissing } from '../../ground/forms.ts'
import type { RememberedPlace } from '../../places/start/home-places.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { machineSetup } from '../clouds/machine.ts'
import { cloudSetupOf, readyCloudOrigin } from '../clouds/my-cloud.ts'
import type { CloudOperation } from '../clouds/operation.ts'
import { otherOwnClouds } from '../clouds/own-clouds.ts'
import { type Home, type HomeAsk, type OtherPlace, type OwnServer, placeOf } from './home.ts'
import { cloudScreen, type HomeView } from './home-view.ts'

/** What somebody wants to see. Only a click, a link or the launch says so. */
export interface Wish {
  readonly place: HomeAsk
  /** To open My Cloud's settings where a phone is paired. */
  readonly open?: 'phone' | undefined
  /** Where My Cloud was on screen as the app ended, although the bots live here: it opens only if it can. */
  readonly last?: string | undefined
}

export interface PlaceToOpen {
  readonly kind: 'cloud' | 'team' | 'own'
  readonly origin: string
  /** None for My Cloud. */
  readonly id?: string | undefined
  readonly name?: string | undefined
  readonly role?: string | undefined
}

/** What the window should show now. Compared by its value: the same plan again changes nothing. */
export type Plan =
  | { readonly to: 'computer'; readonly left?: string | undefined }
  | {
      /** One of this computer's own; without an id the empty one, for whoever can't reach the bots. */
      readonly to: 'workspace'
      readonly id?: string | undefined
      readonly other?: true | undefined
      readonly left?: string | undefined
    }
  | { readonly to: 'server'; readonly server: OwnServer; readonly left?: string | undefined }
  | {
      readonly to: 'screen'
      readonly view: HomeView
      readonly place?: OtherPlace | undefined
      readonly left?: string | undefined
    }
  | {
      readonly to: 'open'
      readonly place: PlaceToOpen
      readonly open?: 'phone' | undefined
      readonly left?: string | undefined
    }

export const isSame = (one: Plan | undefined, other: Plan) => JSON.stringify(one) === JSON.stringify(other)
export const originOf = (plan: Plan) => (plan.to === 'open' ? plan.place.origin : undefined)
export const askFor = ({ kind, id = '', name = '' }: PlaceToOpen): HomeAsk =>
  kind === 'cloud' ? kind : kind === 'team' ? { team: id, name } : { cloud: id, name }

const TROUBLED = ['stopped', 'payment-problem', 'failed']
const CLOSED = ['ended', 'checkout', 'payment']
const closed = (view: HomeView | undefined) => (view && CLOSED.includes(view.screen) ? view : undefined)

export function planOf({
  home,
  wish,
  remembered,
  state,
  operationAt,
}: {
  home: Home
  wish: Wish
  remembered: RememberedPlace | undefined
  state: CloudAccountState | undefined
  /** What the hosted service does to a Cloud now, for as long as that may be shown. */
  operationAt: (origin: string | undefined) => CloudOperation | undefined
}): Plan {
  const workspace = workspaceIn(wish)
  if (workspace !== undefined) return { to: 'workspace', id: workspace }
  // Nobody can say whose the remembered place is: it waits until somebody signs in.
  const isSignedOut = !state?.account || ['signed-out', 'connecting'].includes(state.status)
  if (home.clean && isSignedOut) return planHere(home)
  const place = placeOf(wish.place, remembered, state)
  if (place.kind !== 'cloud') return planOther(place, state, operationAt)
  const plan = planMyCloud(home, wish, state, operationAt)
  const givesWay = wish.last !== undefined && home.kind === 'computer' && plan.to === 'screen'
  const isHere = plan.to === 'computer' || givesWay
  return withoutMissing({ ...(isHere ? planHere(home) : plan), left: place.left }) as Plan
}

export const workspaceIn = ({ place }: Wish): string | undefined =>
  typeof place === 'object' && 'profile' in place ? place.profile : undefined

/** What stands for this computer. A copy that moved bots left here is never shown. */
function planHere({ clean, other, server }: Home): Plan {
  if (clean) return withoutMissing({ to: 'workspace' as const, other })
  return server ? { to: 'server', server } : { to: 'computer' }
}

function planOther(
  place: OtherPlace,
  state: CloudAccountState | undefined,
  operationAt: (origin?: string) => CloudOperation | undefined,
): Plan {
  const { kind, id, name, role, origin, machine } = place
  const screen = (view: HomeView): Plan => ({ to: 'screen', view: { ...view, name }, place })
  if (!state?.account) return screen({ screen: 'signin' })
  const entry = kind === 'own' ? otherOwnClouds(state.clouds).find((cloud) => cloud.id === id) : undefined
  const shut = closed(cloudScreen(entry))
  if (shut) return screen(shut)
  const operation = machine?.status === 'provisioning' && !machine.hold ? operationAt(origin) : undefined
  if (operation) return screen({ screen: 'working', operation })
  const setup = machineSetup(machine)
  if (setup) return screen({ screen: 'setup', ...setup })

  const troubled = machine && TROUBLED.includes(machine.status) ? machine.status : undefined
  const problem = troubled ?? ((kind === 'team' && machine?.hold) || !origin ? 'stopped' : undefined)
  if (problem || !origin) {
    return screen(withoutMissing({ screen: 'plan' as const, machine: problem, member: role === 'member' || undefined }))
  }
  return { to: 'open', place: { kind, id, name, role, origin } }
}

function planMyCloud(
  home: Home,
  { place, open, last }: Wish,
  state: CloudAccountState | undefined,
  operationAt: (origin?: string) => CloudOperation | undefined,
): Plan {
  const screen = (view: HomeView): Plan => ({ to: 'screen', view })
  const connected = state?.status === 'connected' ? state : undefined
  const machine = connected?.machine
  const entry = connected?.clouds?.find((cloud) => cloud.primary)

  if (home.kind === 'signin') return screen(withoutMissing({ screen: 'signin' as const, other: home.other }))
  // Before the bots live there, it opens only for whoever asks for it.
  if (home.kind === 'computer' && place !== 'cloud') return { to: 'computer' }
  const shut = closed(cloudScreen(entry))
  if (shut && home.kind === 'cloud') return screen(shut)

  const operation = machine?.status === 'provisioning' && !machine.hold ? operationAt(machine.origin) : undefined
  if (operation) return screen({ screen: 'working', operation })
  const setup = cloudSetupOf(state)
  if (setup) return screen({ screen: 'setup', ...setup })
  const origin = home.kind === 'cloud' ? home.origin : connected ? readyCloudOrigin(state) : state?.account && last
  const troubled = machine && TROUBLED.includes(machine.status) ? machine.status : undefined
  if (home.kind === 'computer' && !origin) {
    if (shut) return screen(shut)
    // Its owner took it off the list.
    if (!troubled || connected?.clouds) return { to: 'computer' }
  }
  if (troubled && (!machine?.origin || machine.origin === origin || !origin))
    return screen({ screen: 'plan', machine: troubled })
  return origin ? { to: 'open', place: { kind: 'cloud', origin }, open } : { to: 'computer' }
}
