import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import {
  HERE,
  type ListedPlace,
  type PlacesElsewhere,
  type ReadBots,
  shapesFrom,
  signatureOf,
  toldTo,
  whatIsKnown,
} from './elsewhere.ts'
import { isOwnKey, type LastReads } from './last-reads.ts'

const LOOK_EVERY_MS = 600_000
const DISMISSED_MAX = 200

/** A place of the person's besides this computer. */
export interface OtherPlace extends ListedPlace {
  /** Its bots by name; nothing while it can't be asked. */
  read(): Promise<readonly string[] | null>
  /** Only the person's own hear of the others. A refusal carries its status. */
  readonly tell?: (told: PlacesElsewhere) => Promise<void>
  /** Moves this computer's bots there. Only where they could go now. */
  readonly bring?: () => Promise<unknown>
}

interface Suggestion {
  readonly key: string
  readonly name: string
  readonly kind: 'cloud' | 'server'
}

interface Needs {
  readonly here: {
    /** This computer's bots by name; nothing once they have moved. Fails while it doesn't answer. */
    bots(): Promise<readonly string[] | null>
    /** What the person's other places call it. */
    name(): Promise<string | null>
    tell(told: PlacesElsewhere): Promise<void>
  }
  /** My Cloud first, then servers, then teams. */
  readonly places: () => readonly OtherPlace[]
  /**
   * Whose this computer's bots are: its own; on their way, when nobody is asked or told anything; or away. Nothing while
   * that can't be read.
   */
  readonly home: () => 'here' | 'moving' | 'away' | undefined
  /** Who is signed in; nothing while that isn't known. */
  readonly account: () => { readonly id: string | null; readonly signedOut: boolean } | undefined
  readonly dismissed: JsonFile
  readonly lastReads: LastReads
  readonly changed: () => void
  readonly now?: () => number
  readonly t: NativeText
  readonly log: Log
}

const dismissedForm = cleaner(v.object({ v: v.literal(1), keys: v.array(v.unknown()) }))

/**
 * Bots in two places can't work together. Offers once to bring them to one of them, and tells each place of the person's
 * which bots the others have, so that a bot that is asked about another can say where it lives.
 */
export function createTwoPlaces({
  here,
  places,
  home,
  account: whoIsSignedIn,
  dismissed,
  lastReads,
  changed,
  now = Date.now,
  t,
  log,
}: Needs) {
  let mine: ReadBots | 'moved' | undefined
  let reads = new Map<string, ReadBots>()
  let account = ''
  let lookedAt = Number.NEGATIVE_INFINITY
  let looking: Promise<void> | undefined
  let announced = ''
  /** What each place heard last, and in which shape it takes it. */
  const told = new Map<string, { readonly signature: string; readonly level: number }>()
  const mayAsk = () => home() === 'here' || home() === 'away'
  /** A look can take minutes: a move may have begun meanwhile, or another account be signed in. */
  function mayGoOn() {
    const who = whoIsSignedIn()
    return mayAsk() && who !== undefined && (who.id ?? '') === account
  }

  return {
    state,
    /** Asks every place and tells each what the others have. */
    refresh({ force = false } = {}): Promise<void> {
      if (looking) return looking
      const who = whoIsSignedIn()
      if (!who || !mayAsk() || (!force && now() - lookedAt < LOOK_EVERY_MS)) return Promise.resolve()
      lookedAt = now()
      if (who.signedOut) lastReads.forgetAccounts()
      if (account !== (who.id ?? '')) reads = new Map()
      account = who.id ?? ''
      looking = look().finally(() => {
        looking = undefined
        announce()
      })
      return looking
    },
    dismiss(key: string) {
      if (!isOwnKey(key)) throw new Error(t('native.home.placeNotSuggested'))
      dismissed.write({ v: 1, keys: [...dismissedKeys().add(key)].slice(-DISMISSED_MAX) })
      return announce()
    },
    async accept(key: string) {
      const place = places().find((one) => one.key === key)
      if (state().suggest?.key !== key || !place?.bring) throw new Error(t('native.home.bringUnavailable'))
      await place.bring()
      reads.delete(key)
      return announce()
    },
  }

  function state(): { readonly suggest: Suggestion | null } {
    if (home() !== 'here' || !mine || mine === 'moved' || !mine.bots.length) return { suggest: null }
    const left = dismissedKeys()
    const place = places().find(({ key, bring }) => bring && !left.has(key) && reads.get(key)?.bots.length)
    return { suggest: place ? { key: place.key, name: place.name, kind: place.kind as Suggestion['kind'] } : null }
  }

  function dismissedKeys(): Set<string> {
    try {
      const keys = dismissedForm(dismissed.read())?.keys ?? []
      return new Set(keys.filter((key): key is string => typeof key === 'string' && isOwnKey(key)))
    } catch {
      return new Set()
    }
  }

  function announce() {
    const fresh = state()
    const text = JSON.stringify(fresh)
    if (text !== announced) {
      announced = text
      changed()
    }
    return fresh
  }

  async function look() {
    const mineNow = await attempt('this computer did not say which bots it has', here.bots)
    if (mineNow === null) mine = 'moved'
    else if (mineNow) mine = { bots: mineNow, at: now() }
    const all = places()
    for (const place of all) {
      if (!mayGoOn()) return
      const bots = await attempt(`${place.name} did not say which bots it has`, place.read)
      if (!bots) continue
      reads.set(place.key, { bots, at: now() })
      lastReads.keep(account, place, { bots })
    }
    // They would hear that this computer has no bots.
    if (mine) await tellAll(all, mine)
  }

  async function tellAll(all: readonly OtherPlace[], mine: ReadBots | 'moved') {
    const own = mine === 'moved' || !mine.bots.length ? undefined : mine
    const name = own && (await here.name().catch(() => null))
    const known = whatIsKnown({
      here: own && name ? { ...own, name } : undefined,
      places: all,
      reads,
      kept: lastReads.of(account),
      now: now(),
    })
    const self = { key: HERE, name: t('computer.badge.local'), kind: 'computer' as const }
    if (mine !== 'moved') await tell(self, here.tell, known)
    if (own && !name) return
    for (const place of all) if (place.tell) await tell(place, place.tell, known)
  }

  async function tell(
    place: Parameters<typeof toldTo>[0],
    send: (told: PlacesElsewhere) => Promise<void>,
    known: ReturnType<typeof whatIsKnown>,
  ) {
    const body = toldTo(place, known)
    const signature = signatureOf(body)
    const last = told.get(place.key)
    if (last?.signature === signature) return
    let refused: unknown
    for (const [level, shaped] of shapesFrom(body, last?.level ?? 0)) {
      if (!mayGoOn()) return
      try {
        await send(shaped)
        told.set(place.key, { signature, level })
        return
      } catch (error) {
        refused = error
        // An older version, which doesn't know all of it.
        if ((error as { status?: number }).status !== 400) break
      }
    }
    log(`two places: ${place.name} was not told where the other bots live (${reasonOf(refused)})`)
  }

  async function attempt<Value>(what: string, run: () => Promise<Value>): Promise<Value | undefined> {
    try {
      return await run()
    } catch (error) {
      log(`two places: ${what} (${reasonOf(error)})`)
      return undefined
    }
  }
}
