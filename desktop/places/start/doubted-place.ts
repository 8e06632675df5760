import * as v from 'valibot'
import type { AppWindow } from '../../../platform/windows.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { activeRemote, type RemoteEntry } from '../../ground/saved-places/environments.ts'
import { reasonOf } from '../../ground/steps.ts'
import { webOrigin } from '../../ground/web-origin.ts'
import type { SavedPlaces } from '../environments/saved-places.ts'

/** A place that a start didn't open by itself. */
export interface Avoided {
  readonly place: RemoteEntry
  readonly why: 'hung' | 'changed' | 'silent'
}

/** A page that is still there and answers after so long is fit to start with. */
const PROOF_MS = 3_000

const logged: Readonly<Record<Avoided['why'], string>> = {
  hung: 'did not stand last time',
  changed: "is another server's now",
  silent: "isn't surely its server's",
}

const nobody = { server: null, surely: false }
const stored = v.fallback(v.object({ server: v.nullable(v.string()), surely: v.optional(v.boolean(), false) }), nobody)

/**
 * Notes the server whose page is being opened, or hangs, until it has proved that it stands. What is still noted at the
 * next start may be what ended the last one. A start doesn't open by itself what hung, or ended two in a row: a computer
 * that lost its power just then deserves no question. Nor does it open the page of somebody else who has the address.
 */
export function createDoubtedPlace({
  file,
  forget,
  places,
  stranger,
  clock = realClock,
  log,
}: {
  file: JsonFile
  /** Removes it, for which even a full disk has room. */
  forget: () => void
  places: Pick<SavedPlaces, 'current' | 'stayHere'>
  /** Why whoever answers at this address may be somebody whom the person never met there. */
  stranger: (origin: string) => Promise<'changed' | 'silent' | undefined>
  clock?: Clock
  log: Log
}) {
  let doubted: v.InferOutput<typeof stored> | undefined
  /** Opens although the last start ended with it. */
  let triedAgain: string | undefined
  let proveNow = async () => {}
  let looked: { readonly origin: string; readonly why: ReturnType<typeof stranger> } | undefined

  return {
    /** Asks ahead who answers at the place of the last start, while that has other things to wait for. */
    look() {
      const place = activeRemote(places.current())
      if (place) looked = { origin: place.origin, why: whoIsThere(place) }
    },
    /** Before a start opens a place. Answers that place when it is the one in doubt. */
    async avoid(): Promise<Avoided | undefined> {
      const place = activeRemote(places.current())
      if (!place) return undefined
      const isDoubted = place.id === read().server
      if (isDoubted && !read().surely) triedAgain = place.id
      const why = isDoubted && read().surely ? 'hung' : await whoIsThere(place)
      // The person can have chosen another place meanwhile.
      if (!why || places.current().activeId !== place.id) return undefined
      log(`start: the page of ${place.name} ${logged[why]}; it doesn't open by itself`)
      places.stayHere()
      return { place, why }
    },
    watch({ page }: AppWindow) {
      let callOff = () => {}
      const answers = async () => {
        await page.run('0')
        triedAgain = undefined
        note(null)
      }
      const prove = async () => {
        if (page.alive()) await answers().catch(() => {})
      }
      const doubt = (hangs: boolean) => {
        callOff()
        const place = activeRemote(places.current())
        if (place && webOrigin(page.url()) === place.origin) note(place.id, hangs || place.id === triedAgain)
        return place !== undefined
      }
      page.on('navigated', () => {
        if (doubt(false)) callOff = clock.after(PROOF_MS, prove)
      })
      page.on('hung', () => doubt(true))
      page.on('back-again', prove)
      page.on('destroyed', () => callOff())
      proveNow = prove
    },
    /** The person ends the app: a page that answers had no part in it. Settles once it has. */
    quit: () => proveNow(),
  }

  async function whoIsThere({ origin, ssh }: RemoteEntry) {
    // It only opens once its own way leads to it.
    if (ssh) return undefined
    return looked?.origin === origin ? looked.why : stranger(origin)
  }

  function read() {
    if (doubted !== undefined) return doubted
    try {
      doubted = v.parse(stored, file.read())
    } catch {
      doubted = nobody
    }
    return doubted
  }

  function note(server: string | null, surely = false) {
    if (server === read().server && surely === read().surely) return
    doubted = { server, surely }
    try {
      file.write(doubted)
    } catch (error) {
      log(`place in doubt not saved: ${reasonOf(error)}`)
      if (server === null) forget()
    }
  }
}
