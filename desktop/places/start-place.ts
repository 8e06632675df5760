import type { Log } from '../launch/launch-log.ts'
import type { ServerReopened } from './start/reopen-server.ts'

/** A Cloud that the hosted service lists; its name and address are known while it is a saved place. */
type ListedCloud = { readonly name?: string; readonly origin?: string }
type TeamOrOwnCloud = ({ readonly team: string } | { readonly cloud: string }) & ListedCloud
/** The place to open next time, when it isn't My Cloud. */
export type RememberedPlace = { readonly profile: string } | { readonly server: string } | TeamOrOwnCloud

interface Needs {
  readonly home: {
    /** Works out anew where the person's home is. */
    refresh(): Promise<{ readonly kind: string }>
    /** Shows home, or a remembered team's or other own Cloud. */
    show(): Promise<unknown>
    /** By the signed-in session's word; nothing while nobody is signed in. */
    opensNow(place: 'cloud' | TeamOrOwnCloud): boolean | undefined
  }
  readonly places: {
    remembered(): RememberedPlace | undefined
    remember(place: undefined): void
  }
  /** This computer's own workspaces, where it has any to open. Opening one answers nothing when a newer switch took over. */
  readonly profiles: { open(id: string, stale: () => boolean): Promise<boolean | undefined> } | undefined
  readonly server: (id: string) => Promise<ServerReopened>
  /** Whether the person has chosen a place since the launch: the window is theirs from then on. */
  readonly personChose: () => boolean
  readonly log: Log
}

const whyHome = {
  'sign-in': 'needs this app to sign in',
  own: "is this computer's own",
}

/**
 * Takes the main window of a new launch to the place that was on screen last, or, when that can't open now, to My Cloud
 * or this computer. Never asks anything. Answers where the window went.
 */
export async function openStartPlace({ home, places, profiles, server, personChose, log }: Needs) {
  const { kind } = await home.refresh()
  if (personChose()) return 'chosen'
  const last = places.remembered()
  const signedOut = () => home.opensNow('cloud') === undefined
  // A saved server belongs to this computer. All else waits until the person is back.
  if (!last || (!('server' in last) && signedOut())) return showHome()

  const opened = await reopen(last)
  if (opened === true) return 'remembered'
  if (opened === undefined || personChose()) return 'chosen'
  if (opened) {
    log(`start: the server open last time ${whyHome[opened]}; home instead`)
    if (opened === 'own') places.remember(undefined)
    return showHome()
  }
  if (signedOut()) return showHome()

  log(`start: the place open last time can't open now (${kindOf(last)}); My Cloud instead`)
  places.remember(undefined)
  if (kind === 'cloud' && home.opensNow('cloud') === false && profiles) {
    const here = await profiles.open('default', personChose)
    if (here) return 'this-mac'
    if (here === undefined || personChose()) return 'chosen'
  }
  await home.show()
  return 'cloud'

  async function showHome() {
    await home.show()
    return 'home'
  }

  async function reopen(place: RememberedPlace): Promise<ServerReopened> {
    if ('server' in place) {
      return server(place.server).catch((error: Error) => {
        log(`start: the server open last time did not open: ${error.message}`)
        return false
      })
    }
    if ('profile' in place) return profiles ? profiles.open(place.profile, personChose) : false
    if (!home.opensNow(place)) return false
    await home.show()
    return true
  }
}

const kindOf = (place: RememberedPlace) =>
  (['team', 'cloud', 'profile', 'server'] as const).find((kind) => kind in place)
