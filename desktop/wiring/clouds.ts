import { randomUUID } from 'node:crypto'
import type { CloudAccountState } from '../cloud/clouds/account-state.ts'
import {
  cloudHomeConnectUrl,
  homeLook,
  listedClouds,
  withCloudHome,
  withoutOldCloudHome,
} from '../cloud/clouds/cloud-places.ts'
import { activeRemote } from '../ground/saved-places/environments.ts'
import { createCloudInPlaces } from '../places/saving/cloud-in-places.ts'
import type { HomePlaces } from '../places/start/home-places.ts'
import { createCloudPlaces } from '../places/switching/cloud-places.ts'
import { type HomeWindow, noHome, type ShownCloud } from '../places/switching/neighbours.ts'
import type { PlaceSwitch } from '../places/switching/place-switch.ts'
import type { Account } from './account.ts'
import type { Ground } from './ground.ts'
import type { wireMainWindow } from './main-window.ts'

/** The person's Clouds among their places, and the way to each: signed in, without a question. */
export function wireClouds({
  places,
  account,
  homePlaces,
  mainWindow,
  signedIn,
  clicks,
  openCloudSettings,
  log,
}: Pick<Ground, 'places' | 'log'> & {
  account: Account
  homePlaces: HomePlaces
  mainWindow: Pick<ReturnType<typeof wireMainWindow>, 'current' | 'navigate' | 'ownPage'>
  /** Whether the window is signed in at a Cloud. */
  signedIn: (origin: string) => Promise<boolean>
  clicks: Pick<PlaceSwitch<unknown>, 'turn' | 'waking'>
  /** On this computer's own page. */
  openCloudSettings: () => unknown
}) {
  const list = createCloudInPlaces<NonNullable<CloudAccountState['machine']>, CloudAccountState>({
    places,
    withoutOldCloudHome,
    withCloudHome,
    chosenLook: account.look.chosen,
    listedLook: homeLook,
    followOthers(state) {
      const listed = listedClouds(state, account.look.nameFor)
      if (listed) homePlaces.follow(listed)
    },
    log,
  })
  const { activateCloud, activatePlace } = createCloudPlaces({
    places,
    withCloudHome: (state, origin) =>
      withCloudHome(state, { status: 'ready', origin }, randomUUID, account.look.chosen()),
    checkoutDone: () => account.client()?.checkoutDone(),
    makeId: randomUUID,
  })

  /** Shows a Cloud once the window can be signed in there. */
  async function open({
    origin,
    turn,
    pair,
    activate,
  }: {
    origin: string
    /** Of the click that asked for it. A place that the person has chosen since stays on screen. */
    turn: number
    pair: () => Promise<Parameters<typeof cloudHomeConnectUrl>[0]['grant']>
    activate: () => void
  }) {
    const left = () => clicks.turn() !== turn
    try {
      const grant = (await signedIn(origin)) ? undefined : await pair()
      if (left()) return
      activate()
      await mainWindow.navigate(cloudHomeConnectUrl({ origin, grant }, Date.now()))
    } catch (error) {
      if (!left()) throw error
    }
  }

  async function openCloud() {
    const turn = clicks.turn()
    const client = await account.opened()
    const origin = account.myCloud()
    if (!origin) throw new Error('My Cloud has no address yet.')
    // Its page loads as soon as it is awake.
    const power = client.powerOf(origin)
    if (power && power.state !== 'awake' && clicks.turn() === turn) clicks.waking(true)
    await open({ origin, turn, pair: client.pairHome, activate: () => activateCloud(origin) })
  }

  async function show(place: ShownCloud) {
    if (place === 'cloud') return openCloud()
    const turn = clicks.turn()
    const client = await account.opened()
    const { teams, clouds } = client.state()
    const team = 'team' in place ? teams?.find(({ id }) => id === place.team) : undefined
    const cloud = 'cloud' in place ? clouds?.find(({ id }) => id === place.cloud) : undefined
    const origin = team?.machine?.origin ?? cloud?.origin
    const found = team ?? cloud
    if (!found || !origin) throw new Error(`${place.name} can’t be opened now.`)
    const { id, name, role } = found
    await open({
      origin,
      turn,
      pair: () => (team ? client.pairTeam(id) : client.pairHome(id)),
      activate: () => activatePlace({ kind: team ? 'team' : 'own', id, name, origin, role }),
    })
  }

  return {
    home: {
      ...noHome,
      isMyCloud: (origin) => origin === account.myCloud(),
      show,
      openCloud,
      openCloudSettings,
    } satisfies HomeWindow,
    /** Follows each new state of the account. A page whose place moved away from under it may do nothing any more. */
    async follow(state: CloudAccountState) {
      const before = activeRemote(places.current())?.origin
      await list(state)
      const now = activeRemote(places.current())?.origin
      if (before !== now && mainWindow.current()) await mainWindow.navigate(now ?? mainWindow.ownPage())
    },
  }
}
