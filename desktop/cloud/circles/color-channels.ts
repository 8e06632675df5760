import * as v from 'valibot'
import type { Hub } from '../../../platform/hub.ts'
import { cleaner } from '../../ground/forms.ts'
import type { EntryColor } from '../../ground/saved-places/cleaning.ts'
import { type EnvironmentsState, savedPlace } from '../../ground/saved-places/environments.ts'
import { CLOUD_SWATCHES, type CloudSwatch, swatchColor } from '../../ground/saved-places/swatches.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { answerRows } from '../../pages/senders/channel-rows.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import { type Circle, SIGNED_IN } from '../../places/rail/circle.ts'
import { text } from '../../places/rail/rail-askers.ts'
import type { CloudColorResult } from '../cloud-account/further-clouds.ts'
import { signedInServers } from '../clouds/cloud-places.ts'
import { listedLook, type PlaceLook, placeLook, type Session } from './place-look.ts'

interface Needs {
  readonly hub: Pick<Hub, 'answer'>
  /** The page of the place on screen. */
  readonly shownPage: Guard
  /** Whoever shows the menu of the circle that the first value names. */
  readonly circleMenu: Guard
  readonly saved: () => EnvironmentsState
  readonly session: () => Session
  readonly circles: () => readonly Circle[]
  /** Has the hosted service keep the colour of a Cloud. */
  readonly setCloudColor: (cloudId: string, swatch: CloudSwatch | null) => Promise<CloudColorResult>
  /** Keeps the colour of a place on this computer. */
  readonly save: (id: string, color: EntryColor | null) => void
  readonly t: NativeText
}

/** Null takes the colour away. */
const swatchFrom = cleaner(v.nullish(v.picklist(CLOUD_SWATCHES), null))

/** A place's page reads and picks its own colour; whoever shows a circle's menu picks that circle's. */
export function installColorChannels(needs: Needs) {
  const { hub, shownPage, circleMenu, saved, session, circles, setCloudColor, save, t } = needs

  /** Without `id`, of the place on screen. */
  function lookOf(id?: string): PlaceLook | undefined {
    const place = savedPlace(saved(), id)
    if (place) return placeLook(place, session())
    const server = signedInServers(session().clouds).find((cloud) => SIGNED_IN + cloud.id === id)
    return server && listedLook(server)
  }

  async function pick(id: string, given: unknown) {
    const swatch = swatchFrom(given)
    if (swatch === undefined) throw new Error(t('native.places.chooseColor'))
    const before = lookOf(id)
    if (!before) throw new Error(t('native.places.noColor'))
    /** As the place is by now: whoever keeps the colour may have taken a while, and the place may be gone. */
    const answer = (outcome: CloudColorResult['outcome']) => ({ outcome, look: asPageSees(lookOf(id) ?? before) })

    if (before.change === null) return answer('refused')
    if (before.change === 'admin') {
      const { outcome } = await setCloudColor(before.cloudId, swatch)
      if (outcome !== 'saved') return answer(outcome)
    }
    // The circle and the page follow at once, not only when the person's Clouds are read again.
    save(id, swatchColor(swatch))
    return answer('saved')
  }

  function pickForCircle(given: unknown, swatch: unknown) {
    const id = text(given)
    if (!circles().some((circle) => circle.id === id && circle.paint)) throw new Error(t('native.places.noLongerHere'))
    return pick(id, swatch)
  }

  answerRows(hub, [
    { channel: 'workspaces:look', guard: shownPage, answer: () => asPageSees(lookOf()) },
    { channel: 'workspaces:color', guard: shownPage, answer: (_, swatch) => pick(saved().activeId, swatch) },
    { channel: 'workspaces:recolor', guard: circleMenu, answer: (_, id, swatch) => pickForCircle(id, swatch) },
  ])
}

/** The id of a Cloud stays here. */
function asPageSees(look: PlaceLook | undefined) {
  if (look?.change !== 'admin') return look ?? null
  const { cloudId: _, ...seen } = look
  return seen
}
