import * as v from 'valibot'
import type { MenuItem } from '../../../platform/desk.ts'
import type { SwitcherOptions } from '../../app/menus/place-switcher.ts'
import type { NativeWords } from '../../ground/words/native-text.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'
import { placeRows } from './place-rows.ts'
import { placesLine } from './places-line.ts'

/** The menu waits this long for the local server, which may be busy or gone. */
const BOTS_WAIT_MS = 700

const botNames = v.pipe(
  v.object({ bots: v.array(v.fallback(v.object({ name: v.string() }), { name: '' })) }),
  v.transform(({ bots }) => bots.map(({ name }) => name)),
)

/** Makes the switcher's rows from the places as they are at this moment. */
export function createSwitcherRows({
  places,
  platform,
  cloudHome,
  savedCloud,
  botsAway,
  request,
  words,
}: {
  places: Pick<SavedPlaces, 'current'>
  platform: NodeJS.Platform
  /** My Cloud's origin, once the person's bots live there. */
  cloudHome: () => string | undefined
  /** The saved place that is My Cloud. */
  savedCloud: () => { readonly name: string } | undefined
  /** Whether this computer's bots have moved elsewhere. */
  botsAway: () => boolean
  /** Asks the local server. */
  request: (path: string, init: RequestInit) => Promise<Response>
  words: Pick<NativeWords, 't' | 'listFormat'>
}) {
  async function lineOfPlaces(): Promise<string | undefined> {
    const cloud = savedCloud()
    if (!cloud) return undefined
    const localBots = await askForBots()
    // Left out rather than guessed.
    return localBots && placesLine({ cloud: cloud.name, onCloud: botsAway(), localBots }, words)
  }

  async function askForBots(): Promise<readonly string[] | undefined> {
    try {
      const response = await request('/api/bots', { signal: AbortSignal.timeout(BOTS_WAIT_MS) })
      return v.parse(botNames, await response.json())
    } catch {
      return undefined
    }
  }

  return async (options: SwitcherOptions): Promise<MenuItem[]> => {
    const homeOrigin = cloudHome()
    const line = homeOrigin ? undefined : await lineOfPlaces()
    const foldSublabels = platform !== 'darwin'
    return placeRows(places.current(), { ...options, homeOrigin, placesLine: line, foldSublabels, t: words.t })
  }
}
