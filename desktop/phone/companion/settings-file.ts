import { dayClock } from '../../ground/clock.ts'
import { isRecord } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { PairedDevice } from './paired-devices.ts'
import {
  anyRouteOn,
  type CompanionSettings,
  everyRouteOff,
  ROUTES,
  type Route,
  type RouteChange,
  readSettings,
  withRoute,
} from './settings.ts'

const RECENT_MS = 30 * 86_400_000

/** What tells which ways in somebody uses. */
export interface RoutesInUse {
  readonly devices: readonly PairedDevice[]
  readonly onTailnet: boolean
  /** This computer has a secure address. */
  readonly hasAddress: boolean
}

export type SettingsFile = ReturnType<typeof createSettingsFile>

/** The person's ways in, and whether the computer stays awake for them. Each look reads what was saved last. */
export function createSettingsFile({
  file,
  remove,
  inUse,
  now = dayClock.now,
  log,
}: {
  readonly file: JsonFile
  /** Removes the file, which leaves every way in off. */
  readonly remove: () => void
  readonly inUse: () => RoutesInUse
  readonly now?: () => number
  readonly log: Log
}) {
  function read(): CompanionSettings {
    let saved: unknown
    try {
      saved = file.read()
    } catch {
      // Nobody turned anything on yet, or nobody knows what.
    }
    if (!isRecord(saved) || saved.version === 2) return readSettings(saved)
    const settings = fromOneSwitch(saved, inUse, now())
    attempt(() => file.write(settings))
    return settings
  }

  function attempt(change: () => void) {
    try {
      change()
    } catch (error) {
      log(`phone link: its settings could not be saved: ${reasonOf(error)}`)
    }
  }

  return {
    read,
    /** Fails where it can't be saved, as all but `turnAllOff` do: the person reads why their switch goes back. */
    turn: (route: Route, on: boolean, change: RouteChange = {}) =>
      file.write(withRoute(read(), route, on, { ...change, now: now() })),
    turnAllOff() {
      attempt(() => file.write({ ...read(), routes: everyRouteOff(), notices: [] }))
      // A full disk takes no new file, and the next launch would open what the person has closed.
      if (anyRouteOn(read())) attempt(remove)
    },
    keepAwake: (keepAwake: boolean) => file.write({ ...read(), keepAwake }),
    dismissNotice(route: Route) {
      const settings = read()
      file.write({ ...settings, notices: settings.notices.filter((one) => one !== route) })
    },
  }
}

/**
 * Earlier versions had one switch for all. On stays what a phone of the last weeks can have used, and the person is told of
 * each.
 */
function fromOneSwitch(saved: Readonly<Record<string, unknown>>, inUse: () => RoutesInUse, now: number) {
  const off = readSettings({ keepAwake: saved.keepAwake })
  if (saved.enabled !== true) return off
  const { devices, onTailnet, hasAddress } = inUse()
  const recent = devices.filter(
    ({ lastSeenAt }) => Number.isFinite(lastSeenAt) && now - Number(lastSeenAt) <= RECENT_MS,
  )
  const away = recent.filter(({ routes }) => routes !== 'local')
  const isUsed: Record<Route, boolean> = {
    wifi: recent.length > 0,
    relay: away.some(({ e2eAt }) => Number.isInteger(e2eAt)),
    tailscale: recent.length > 0 && onTailnet,
    https: away.length > 0 && hasAddress,
  }
  const kept = ROUTES.filter((route) => isUsed[route])
  const settings = kept.reduce((all, route) => withRoute(all, route, true, { now }), off)
  return { ...settings, notices: kept }
}
