import * as v from 'valibot'
import type { Off } from '../../../platform/events.ts'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import { type Clock, wait } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'

const EVERY_MS = 60_000
const ASK_MS = 2_500
/** Nobody loses the sentence that they are typing. */
const QUIET_MS = 30_000
/** A page that takes longer to load isn't asked for by that reload any more. */
const UPDATING_MS = 30_000

const readDescriptor = cleaner(v.object({ version: v.string() }))
/** Somebody answers in the place's stead, such as its host while that is being mended: the page is as little its own. */
const STAND_IN = Symbol('stand-in')

/** Loads a place's page anew once the place has a newer one, at a moment when the person leaves it alone. */
export function createNewerPage({
  isShown,
  isAwake,
  page,
  fetch,
  clock,
}: {
  isShown: (origin: string) => boolean
  /** For sure: any question wakes one that sleeps. */
  isAwake: (origin: string) => boolean
  page: { reload(): void; onInput(run: () => void): Off }
  /** With the window's cookies. */
  fetch: Fetch
  clock: Clock
}) {
  let watched: object | undefined
  let reloadedAt: number | undefined

  async function versionAt(origin: string): Promise<string | typeof STAND_IN | undefined> {
    const answer = await ask(origin + DESCRIPTOR, {
      fetch,
      credentials: 'include',
      headers: BACKGROUND_HEADERS,
      wholeMs: ASK_MS,
    })
    if (answer.outcome === 'nothing' || !answer.ok) return undefined
    return (answer.outcome === 'answer' && readDescriptor(answer.json)?.version) || STAND_IN
  }

  /** Settles when there is a newer version than the page's own, and the person has left the page alone for a while. */
  async function newerAndQuiet(origin: string, isOver: () => boolean) {
    let own = await versionAt(origin)
    let lastInput: number | undefined
    let unhear = () => {}
    while (!isOver()) {
      await wait(clock, EVERY_MS)
      if (isOver() || !isAwake(origin)) continue
      const now = await versionAt(origin)
      if (now === undefined || now === STAND_IN) continue
      own ??= now
      if (lastInput === undefined && now !== own) {
        // Whoever is typing right now has yet to be heard.
        lastInput = clock.now()
        unhear = page.onInput(() => {
          lastInput = clock.now()
        })
      }
      if (lastInput !== undefined && clock.now() - lastInput >= QUIET_MS) break
    }
    unhear()
  }

  return {
    /** A page of the place was loaded. */
    async loaded(origin: string) {
      const own = {}
      watched = own
      const isOver = () => watched !== own || !isShown(origin)
      await newerAndQuiet(origin, isOver)
      if (isOver()) return
      reloadedAt = clock.now()
      page.reload()
    },
    /** Whether the page that asks is the newer one. Told once. */
    isUpdate(): boolean {
      const at = reloadedAt
      reloadedAt = undefined
      return at !== undefined && clock.now() - at < UPDATING_MS
    },
    stop() {
      watched = undefined
    },
  }
}
