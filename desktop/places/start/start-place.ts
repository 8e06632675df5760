import type { Log } from '../../ground/log.ts'
import type { HomePlaces, RememberedPlace, TeamOrOwnCloud } from './home-places.ts'
import type { ServerReopened } from './reopen-server.ts'

interface Needs {
  readonly home: {
    /** Works out anew where the person's home is; `clean` while nobody here can reach the bots that moved away. */
    refresh(): Promise<{ readonly kind: string; readonly clean?: boolean }>
    /** Shows home, or a remembered team's or other own Cloud. */
    show(): Promise<unknown>
    /** By the signed-in session's word; nothing while nobody is signed in. */
    opensNow(place: 'cloud' | TeamOrOwnCloud): boolean | undefined
  }
  readonly places: Pick<HomePlaces, 'remembered' | 'remember'>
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
  'cut off': "can't be reached over SSH yet",
}

/**
 * Takes the main window of a new launch to the place that was on screen last, or, when that can't open now, to My Cloud
 * or this computer. Never asks anything. Answers where the window went.
 */
export async function openStartPlace({ home, places, profiles, server, personChose, log }: Needs) {
  const { kind, clean = false } = await home.refresh()
  if (personChose()) return 'chosen'
  const last = places.remembered()
  if (!last) return showHome()
  const signedOut = () => home.opensNow('cloud') === undefined
  const isWorkspaceAtHome = 'profile' in last && kind === 'computer' && !clean
  // Like a saved server, it belongs to this computer. All else waits until the person is signed in.
  if (!('server' in last) && !isWorkspaceAtHome && signedOut()) return showHome()

  const opened = await reopen(last)
  if (opened === true) return 'remembered'
  if (opened === undefined || personChose()) return 'chosen'
  if (opened) {
    log(`start: the server open last time ${whyHome[opened]}; home instead`)
    if (opened === 'own') places.remember(undefined)
    return showHome()
  }
  if (!isWorkspaceAtHome && signedOut()) return showHome()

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
