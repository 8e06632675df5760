import type { CloudPowerGate } from '../../cloud/clouds/power-gate.ts'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import type { Clock } from '../../ground/clock.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import type { Grant } from '../grants/grant.ts'
import { pause } from './pause.ts'

const AGAIN_MS = [2_000, 5_000, 15_000, 60_000]
const IN_USE_MS = 5_000
/** A page opens many connections to one site. */
const SAME_VISIT_MS = 10 * 60_000
const MOST_VISITS = 1_000
/** The Cloud goes to sleep. */
const ASLEEP = 4001

/** What browsers of a Cloud may reach by way of this computer. */
export interface LentOverLink {
  readonly internet: boolean
  readonly chrome: boolean
  readonly botBrowser: boolean
}

/** A connection that a Cloud's browser asked for. */
export interface Visit {
  readonly place: RemoteEntry
  /** Missing for the person's own browser. */
  readonly host?: string | undefined
  /** Why there was none. */
  readonly refused?: string | undefined
}

export interface LinkNeeds {
  /** Opens one link and keeps it until it ends. Answers with the code of its end. */
  connect(about: {
    readonly url: string
    /** Whose bots browse. */
    readonly account: string
    readonly headers: Readonly<Record<string, string>>
    readonly signal: AbortSignal
    /** Asked for each connection. */
    lends(): LentOverLink
    opened(): void
    visited(visit: Omit<Visit, 'place'>): void
    /** Bytes pass. */
    traffic(): void
  }): Promise<number>
  /** The window's, for a place. */
  cookies(place: RemoteEntry): Promise<string>
  /** For the person to read later. */
  record(visit: Visit): void
}

/** Keeps a link open with each Cloud whose browsers may reach the web from here. */
export function createDeviceLinks({
  link,
  grantOf,
  lends,
  gateOf,
  changed,
  clock,
}: {
  readonly link: LinkNeeds | undefined
  grantOf(place: string): Grant | undefined
  lends(place: string): LentOverLink
  gateOf(place: RemoteEntry): CloudPowerGate | undefined
  changed(): void
  readonly clock: Clock
}) {
  const open = new Set<string>()
  /** Places whose bytes passed a moment ago, each with how to go on counting it. */
  const used = new Map<string, () => void>()
  const visits = new Map<string, number>()

  function use(place: string) {
    const callOff = used.get(place)
    callOff?.()
    used.set(
      place,
      clock.after(IN_USE_MS, () => {
        used.delete(place)
        changed()
      }),
    )
    if (!callOff) changed()
  }

  function note(visit: Visit) {
    const key = JSON.stringify([visit.place.id, visit.host, visit.refused])
    const isOld = (at: number) => clock.now() - at >= SAME_VISIT_MS
    if (!isOld(visits.get(key) ?? Number.NEGATIVE_INFINITY)) return
    if (visits.size >= MOST_VISITS) for (const [other, at] of visits) if (isOld(at)) visits.delete(other)
    visits.set(key, clock.now())
    link?.record(visit)
  }

  return {
    isOpen: (place: string) => open.has(place),
    /** A Cloud browses by way of this computer now. */
    browses: (place: string) => open.has(place) && used.has(place),
    /** Until lending to the place ends. */
    async keep(place: RemoteEntry, signal: AbortSignal) {
      const { connect, cookies } = link ?? {}
      let failures = 0
      while (connect && cookies && !signal.aborted) {
        await gateOf(place)?.wait(signal)
        const cookie = await cookies(place).catch(() => '')
        const grant = grantOf(place.id)
        if (signal.aborted || !grant?.secret) return
        const ended = await connect({
          url: `${place.origin.replace(/^http/, 'ws')}/api/shared-computers/${grant.id}/link`,
          account: grant.cloud?.accountId ?? '',
          headers: { cookie, origin: place.origin, ...BACKGROUND_HEADERS, 'x-kiv-computer-secret': grant.secret },
          signal,
          lends: () => lends(place.id),
          opened() {
            failures = 0
            open.add(place.id)
            changed()
          },
          visited: (visit) => note({ place, ...visit }),
          traffic: () => use(place.id),
        }).catch(() => 0)
        const wasOpen = open.delete(place.id)
        if (wasOpen) changed()
        if (ended === ASLEEP) gateOf(place)?.hold()
        else {
          if (!wasOpen) failures += 1
          await pause(clock, AGAIN_MS[Math.min(failures, AGAIN_MS.length - 1)] ?? 0, signal)
        }
      }
    },
  }
}
export type DeviceLinks = ReturnType<typeof createDeviceLinks>
