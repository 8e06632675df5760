import { asPageSees, type Circle, type RailPlace } from '../rail/circle.ts'
import type { BotHome, OwnServers, PlaceKey } from './listed-bots.ts'
import type { TogetherFacts } from './together-facts.ts'

/**
 * The rail steps aside while this computer's page lists every place that the rail shows. The page's own headers then
 * offer what the circles' menus did.
 */
export function createRailAside({
  shown,
  circles,
  cloudCircle,
  servers,
  listsCloud,
}: Pick<TogetherFacts, 'shown' | 'circles' | 'cloudCircle'> & {
  servers: Pick<OwnServers, 'places' | 'place'>
  listsCloud: () => boolean
}) {
  let last = false

  /** The places that the page lists. One alone makes no list. */
  function listed(): readonly PlaceKey[] {
    const all = servers.places()
    if (!all) return []
    const keys: PlaceKey[] = [
      'computer',
      ...(listsCloud() ? (['cloud'] as const) : []),
      ...all.filter(({ off }) => !off).map(({ key }) => key),
    ]
    return keys.length > 1 ? keys : []
  }

  function circleOf(key: PlaceKey, all: readonly Circle[]): Circle | undefined {
    const id = key === 'cloud' ? cloudCircle() : servers.place(key)?.id
    return all.find(
      (circle) =>
        !circle.account && (key === 'computer' ? circle.kind === 'computer' && circle.active : circle.id === id),
    )
  }

  function isCovered(): boolean {
    const keys = listed()
    if (shown() !== 'computer' || keys.length === 0) return false
    const all = circles()
    const found = new Set(keys.map((key) => circleOf(key, all)))
    return !found.has(undefined) && found.size === keys.length && all.every((circle) => found.has(circle))
  }

  return {
    railCovered(): boolean {
      // While a page loads, nothing on screen moves.
      if (shown()) last = orFalse(isCovered)
      return last
    },
    listsCircle: (id: unknown): boolean =>
      orFalse(() => {
        const all = circles()
        return listed().some((key) => circleOf(key, all)?.id === id)
      }),
    /** A listed place's circle, for the menu in its header on this computer's page. */
    placeOnRail(asking: BotHome, key: string): RailPlace | null {
      const place = listed().find((one) => one === key)
      const circle = asking === 'computer' && place ? circleOf(place, circles()) : undefined
      if (!circle) return null
      const { email: _email, group: _group, ...seen } = asPageSees(circle)
      return seen
    },
  }
}
export type RailAside = ReturnType<typeof createRailAside>

/** Where the circles can't be told, the rail stays. */
function orFalse(test: () => boolean): boolean {
  try {
    return test()
  } catch {
    return false
  }
}
