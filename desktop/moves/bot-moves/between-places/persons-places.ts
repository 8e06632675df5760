import * as v from 'valibot'
import type { CloudTarget, OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import type { Clock } from '../../../ground/clock.ts'
import { cleaner } from '../../../ground/forms.ts'
import type { Log } from '../../../ground/log.ts'
import type { Fetch } from '../../../ground/requests.ts'
import { DESCRIPTOR } from '../../../ground/server-identity.ts'
import { reasonOf } from '../../../ground/steps.ts'
import type { NativeText } from '../../../ground/words/native-text.ts'
import { isServerKey, type OwnServers, type PlaceKey } from '../../../places/places-together/listed-bots.ts'
import { identity } from '../../../places/places-together/who-answers.ts'
import type { ServerRequest } from '../../../this-computer/workspaces/own-copy-guard.ts'
import type { HomeHere } from '../../one-home/needs.ts'
import { cloudPlace, computerPlace, type MovePlace, serverPlace, unreachable } from './move-place.ts'

const NAME_MAX = 80

/** Whatever else a place calls itself: it names a file here. */
const description = cleaner(v.object({ environmentId: identity }))
const connections = cleaner(v.object({ computer: v.object({ label: v.pipe(v.string(), v.trim(), v.nonEmpty()) }) }))

interface PersonsPlacesNeeds {
  /** Reaches no server but the one on this computer's own folder. */
  readonly request: ServerRequest
  readonly local: Pick<HomeHere, 'json'>
  /** This computer as other places know it; nothing while its server hasn't said so. */
  readonly installation: () => Promise<string | null>
  readonly own: Pick<OwnServers, 'places' | 'place' | 'proved' | 'look'>
  /** Nothing unless My Cloud is ready and theirs by the service's word of now. */
  readonly myCloud: () => CloudTarget | undefined
  readonly sessionAt: (cloud: CloudTarget) => Promise<OwnerSession>
  readonly fetch: Fetch
  readonly cookieFetch: Fetch
  readonly clock?: Clock
  readonly log: Log
  readonly t: NativeText
}

/** The places between which single bots move, each once it has said who it is. */
export function createPersonsPlaces({
  request,
  local,
  installation,
  own,
  myCloud,
  sessionAt,
  log,
  ...net
}: PersonsPlacesNeeds) {
  const { t } = net
  let self: MovePlace | undefined
  let cloud: { readonly origin: string; readonly place: MovePlace } | undefined

  const reading = {
    computer: once(async () => {
      const [told, lends, id] = await Promise.all([
        local.json(DESCRIPTOR),
        local.json('/api/cloud-connections').catch(() => undefined),
        installation(),
      ])
      const { environmentId } = description(told) ?? {}
      if (!environmentId || !id) return
      const name = connections(lends)?.computer.label.slice(0, NAME_MAX) ?? t('place.local')
      self = computerPlace({ id: `computer-${id}`, name, environmentId }, request)
    }, 'this computer'),
    cloud: once(async () => {
      const target = myCloud()
      if (!target) return
      const { origin } = target
      const name = t('cloudSetup.myCloud')
      const open = async () => {
        const now = myCloud()
        if (now?.origin !== origin) throw unreachable(t('native.placeMove.unreachable', { place: name }))
        return sessionAt(now)
      }
      const { body } = await (await open()).call('GET', DESCRIPTOR)
      const { environmentId } = description(body) ?? {}
      if (environmentId) cloud = { origin, place: cloudPlace({ name, environmentId }, open) }
    }, 'My Cloud'),
  }

  /** One question at a time, whoever asks. */
  function once(read: () => Promise<void>, who: string) {
    let running: Promise<void> | undefined
    return () => {
      running ??= read()
        .catch((error) => log(`place move: ${who} did not say who it is (${reasonOf(error)})`))
        .finally(() => {
          running = undefined
        })
      return running
    }
  }

  function known(key: PlaceKey): MovePlace | undefined {
    if (key === 'computer') return self
    if (key === 'cloud') return cloud && cloud.origin === myCloud()?.origin ? cloud.place : undefined
    // Only the app on a computer of theirs lets bots in there.
    const isServer = own.places()?.some((place) => place.key === key && place.kind === 'own-server')
    const behind = isServer ? own.place(key) : null
    if (!behind) own.look()
    return behind ? serverPlace(key, behind, net) : undefined
  }

  return {
    /** Nothing for one that hasn't said who it is, which is then asked. */
    place(key: PlaceKey): MovePlace | undefined {
      const place = known(key)
      if (!place && !isServerKey(key)) void reading[key as 'computer' | 'cloud']()
      return place
    },
    /** A server that a bot has gone to, also while the account in use has no list of its places. */
    wentTo({ key, environmentId }: Pick<MovePlace, 'key' | 'environmentId'>): MovePlace | undefined {
      const behind = own.proved(environmentId)
      return behind ? serverPlace(key, behind, net) : undefined
    },
    async ready(key: PlaceKey): Promise<MovePlace | undefined> {
      if (!known(key) && !isServerKey(key)) await reading[key as 'computer' | 'cloud']()
      return known(key)
    },
    hasCloud: () => myCloud() !== undefined,
  }
}
export type PersonsPlaces = ReturnType<typeof createPersonsPlaces>
