import * as v from 'valibot'
import { oneLine } from '../../ground/saved-places/cleaning.ts'

type PlaceKind = 'computer' | 'cloud' | 'server' | 'team'

/** What a place hears of another one: a name, and which bots it has. Never an address, a key or an id. */
export interface ElsewherePlace {
  readonly name: string
  readonly kind: PlaceKind
  readonly bots: readonly string[]
  /** When that was read. An own place without it, and without bots, was never read yet. */
  readonly seen?: number
  /** It is one of the person's places no more. */
  readonly away?: true
}

export interface PlacesElsewhere {
  readonly v: 1
  readonly self: { readonly name: string; readonly kind: PlaceKind }
  readonly places: readonly ElsewherePlace[]
}

export interface ReadBots {
  readonly bots: readonly string[]
  readonly at: number
}
export interface LastRead extends ReadBots {
  readonly name: string
  readonly kind: 'cloud' | 'server'
}

export interface ListedPlace {
  readonly key: string
  readonly name: string
  readonly kind: 'cloud' | 'server' | 'team'
}

/** Bots read what those of other places are called: no name has room for more than a name. */
export const botName = v.pipe(
  v.string(),
  v.transform((name) => oneLine(name).slice(0, 80)),
  v.nonEmpty(),
)

const PLACES_MAX = 20
export const BOTS_MAX = 500
export const HOUR = 3_600_000
/** How long a place that is gone is still named. */
const KEEP_MS = 7 * 24 * HOUR
export const HERE = 'here'

/** All that may be told, each under the key of whose it is. */
export function whatIsKnown({
  here,
  places,
  reads,
  kept,
  now,
}: {
  /** This computer as others call it; nothing while it has no bots or no name. */
  readonly here?: (ReadBots & { readonly name: string }) | undefined
  readonly places: readonly ListedPlace[]
  readonly reads: ReadonlyMap<string, ReadBots>
  /** What was read before the app started. */
  readonly kept: ReadonlyMap<string, LastRead>
  readonly now: number
}): readonly (readonly [key: string, ElsewherePlace])[] {
  const mine = here ? [[HERE, entry({ ...here, kind: 'computer' }, here)] as const] : []
  const listed = places.flatMap((place) => {
    const read = reads.get(place.key) ?? kept.get(place.key)
    // Nobody knows yet what a new place has, which is another thing than having none.
    if (!read) return place.kind === 'team' ? [] : [[place.key, entry(place, { bots: [] })] as const]
    return read.bots.length ? [[place.key, entry(place, read)] as const] : []
  })
  const gone = [...kept].flatMap(([key, last]) => {
    const stands = places.some(
      (place) => place.key === key || (place.kind === last.kind && (last.kind === 'cloud' || place.name === last.name)),
    )
    if (stands || !last.bots.length || now - last.at >= KEEP_MS) return []
    return [[key, { ...entry(last, last), away: true as const }] as const]
  })
  return [...mine, ...listed, ...gone]
}

function entry(
  { name, kind }: { readonly name: string; readonly kind: PlaceKind },
  { bots, at }: Pick<ReadBots, 'bots'> & Partial<ReadBots>,
): ElsewherePlace {
  return { name, kind, bots: bots.slice(0, BOTS_MAX), ...(at !== undefined && { seen: at }) }
}

/** What one place is told: everything but itself. */
export function toldTo(
  self: { readonly key: string; readonly name: string; readonly kind: PlaceKind },
  known: ReturnType<typeof whatIsKnown>,
): PlacesElsewhere {
  const others = known.filter(([key]) => key !== self.key).map(([, place]) => place)
  return { v: 1, self: { name: self.name, kind: self.kind }, places: others.slice(0, PLACES_MAX) }
}

/** The same while nothing changed but the minute of a reading. */
export const signatureOf = ({ self, places }: PlacesElsewhere) =>
  JSON.stringify([self, places.map(({ seen, ...place }) => [place, seen && Math.floor(seen / HOUR)])])

/** How much an older version of a place understands, from all of it to the least. */
const SHAPES: readonly ((places: readonly ElsewherePlace[]) => readonly ElsewherePlace[])[] = [
  (places) => places,
  (places) =>
    places.filter(({ bots, away }) => bots.length && !away).map(({ name, kind, bots }) => ({ name, kind, bots })),
  (places) => SHAPES[1]?.(places).filter(({ kind }) => kind !== 'team') ?? [],
]

/** The body in each shape from one on; none that says the same as the one before. */
export function shapesFrom(body: PlacesElsewhere, level: number): readonly (readonly [number, PlacesElsewhere])[] {
  const all = SHAPES.map((shape, at) => [at, { ...body, places: shape(body.places) }] as const).slice(level)
  return all.filter(
    ([, { places }], at) => at === 0 || JSON.stringify(places) !== JSON.stringify(all[at - 1]?.[1].places),
  )
}
