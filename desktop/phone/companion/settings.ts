import * as v from 'valibot'
import { fittingItems, isRecord, withoutMissing } from '../../ground/forms.ts'
import { isTailnetName } from '../../places/servers/tailnet.ts'

/** The ways by which phones reach this computer. Every list of them is in this order. */
export const ROUTES = [
  /** The network at home. */
  'wifi',
  /** From anywhere, through a relay that can't read along. */
  'relay',
  'tailscale',
  /** From anywhere, by a secure address of this computer's own. */
  'https',
] as const
export type Route = (typeof ROUTES)[number]
export const isRoute = (name: unknown): name is Route => ROUTES.includes(name as Route)

export interface WayIn {
  readonly on: boolean
  /** When it was last turned on, if anybody knows. */
  readonly since: number | null
  /** This computer's name on the tailnet, once it is known. This and all below is Tailscale's alone. */
  readonly name?: string | null
  /** The person's other computers may open this one there. */
  readonly computers?: true
  /** The switch for those turned this way in on, and may turn it off with itself. */
  readonly forShare?: true
}

export interface CompanionSettings {
  readonly version: 2
  /** Whether this computer stays awake while a phone can reach it. */
  readonly keepAwake: boolean
  readonly routes: Readonly<Record<Route, WayIn>>
  /** Ways in that an update left on, until the person has put the note about it away. */
  readonly notices: readonly Route[]
}

const OFF: WayIn = { on: false, since: null }

export const everyRouteOff = (): CompanionSettings['routes'] => ({ wifi: OFF, relay: OFF, tailscale: OFF, https: OFF })

const since = v.fallback(v.nullable(v.pipe(v.number(), v.safeInteger())), null)
const mark = v.fallback(v.optional(v.literal(true)), undefined)
const onForm = v.object({ on: v.literal(true), since })
const tailscaleForm = v.object({
  ...onForm.entries,
  name: v.fallback(v.nullable(v.pipe(v.string(), v.check(isTailnetName))), null),
  computers: mark,
  forShare: mark,
})

/** These open doors to the network: whatever can't be read is off. */
export function readSettings(saved: unknown): CompanionSettings {
  const { keepAwake, routes: given, notices } = isRecord(saved) ? saved : {}
  const readOne = (route: Route): WayIn => {
    const read = v.safeParse(route === 'tailscale' ? tailscaleForm : onForm, isRecord(given) ? given[route] : undefined)
    return read.success ? withoutMissing(read.output) : OFF
  }
  const routes = Object.fromEntries(ROUTES.map((route) => [route, readOne(route)])) as Record<Route, WayIn>
  const noted = v.parse(fittingItems(v.picklist(ROUTES)), Array.isArray(notices) ? notices : [])
  return {
    version: 2,
    keepAwake: keepAwake === true,
    routes,
    notices: ROUTES.filter((route) => noted.includes(route) && routes[route].on),
  }
}

/** What goes along with a way in that is turned on. What is left out stays as it was. */
export interface RouteChange {
  readonly name?: string | null
  readonly computers?: boolean
  readonly forShare?: boolean
}

export function withRoute(
  settings: CompanionSettings,
  route: Route,
  on: boolean,
  { name, computers, forShare, now }: RouteChange & { readonly now: number },
): CompanionSettings {
  const before = settings.routes[route]
  const turnedOn: WayIn = {
    on: true,
    since: before.on ? before.since : now,
    ...(route === 'tailscale' && {
      name: name === undefined ? (before.name ?? null) : name,
      ...((computers ?? before.computers) && { computers: true }),
      ...((forShare ?? before.forShare) && { forShare: true }),
    }),
  }
  return {
    ...settings,
    routes: { ...settings.routes, [route]: on ? turnedOn : OFF },
    notices: on ? settings.notices : settings.notices.filter((one) => one !== route),
  }
}

export const anyRouteOn = ({ routes }: Pick<CompanionSettings, 'routes'>) => ROUTES.some((route) => routes[route].on)

/** Those for which this computer itself listens. */
export const directRoutes = ({ routes }: Pick<CompanionSettings, 'routes'>) => ({
  wifi: routes.wifi.on,
  tailscale: routes.tailscale.on,
})
