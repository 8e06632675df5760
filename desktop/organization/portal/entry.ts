import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'

/** The computer whose window this app is, while it is one. */
export interface OtherComputer {
  readonly endpoint: string
  readonly deviceId: string
  readonly token: string
  readonly serverName: string
}

/** What the person leaves in order to sign in on this computer. */
export type Left =
  | { readonly kind: 'companion'; readonly name: string; readonly address: string }
  | { readonly kind: 'hosted'; readonly name: string; readonly address: string | undefined }

interface Needs {
  readonly places: () => EnvironmentsState
  readonly otherComputer: () => OtherComputer | undefined
  /** Whether a restart has still to open the settings, as the saved keys say. */
  readonly isPending: () => boolean
  readonly confirm: (left: Left) => Promise<boolean>
  readonly showThisComputer: () => Promise<unknown>
  /** Ends the link to the other computer, and keeps in the same write that the next launch opens the settings. */
  readonly leaveOtherComputer: (other: OtherComputer) => Promise<unknown>
  readonly forgetPending: () => Promise<unknown>
  /** This computer's settings, where people sign in with an organization. */
  readonly openSettings: () => Promise<unknown>
  readonly relaunch: () => void
}

/** The way to where people sign in with an organization, from a link or a menu: only this computer's own page has that. */
export function createOrganizationEntry(needs: Needs) {
  const { places, otherComputer } = needs
  let underWay: Promise<boolean> | undefined
  let restarting = false

  const selected = () => {
    const { endpoint, deviceId } = otherComputer() ?? {}
    return JSON.stringify([places().activeId, endpoint, deviceId])
  }

  function left(): Left | undefined {
    const other = otherComputer()
    if (other) return { kind: 'companion', name: other.serverName, address: other.endpoint }
    const place = places().environments.find(({ id }) => id === places().activeId)
    return place && { kind: 'hosted', name: place.name, address: 'origin' in place ? place.origin : undefined }
  }

  async function open(): Promise<boolean> {
    const [leaves, before] = [left(), selected()]
    if (leaves) {
      if (!(await needs.confirm(leaves))) return false
      // An answer about one place never changes another.
      if (selected() !== before) throw new Error('The selected server changed. Choose organization sign-in again.')
      const other = otherComputer()
      if (other) {
        await needs.leaveOtherComputer(other)
        restarting = true
        needs.relaunch()
        return true
      }
      await needs.showThisComputer()
    }
    await needs.openSettings()
    return true
  }

  const isAwaited = () => needs.isPending() && !otherComputer()

  return {
    /** Answers whether the person went along. Links that come together ask them once. */
    async request(): Promise<boolean> {
      if (restarting) return true
      underWay ??= open().finally(() => {
        underWay = undefined
      })
      return underWay
    },
    /** At launch: goes on after the restart that ended the link to another computer. */
    async restore(): Promise<boolean> {
      if (!isAwaited()) return false
      await needs.showThisComputer()
      await needs.openSettings()
      return true
    },
    /** The settings are on screen, and not only on their way. */
    async settingsOpened(): Promise<boolean> {
      if (!isAwaited() || left()) return false
      await needs.forgetPending()
      return true
    },
  }
}

type Credentials = Readonly<Record<string, unknown>>
const PENDING = 'desktopOrganizationSettingsPending'

export const settingsPending = (credentials: Credentials): boolean => credentials[PENDING] === true
export function withoutSettingsPending({ [PENDING]: _, ...rest }: Credentials): Credentials {
  return rest
}
/** Fails when the app has become another computer's window since. */
export function withSettingsPending(
  { desktopCompanionRemote, ...rest }: Credentials,
  other: OtherComputer,
): Credentials {
  const saved = Object(desktopCompanionRemote)
  if (!(['endpoint', 'deviceId', 'token'] as const).every((field) => saved[field] === other[field]))
    throw new Error('The companion connection changed. Choose organization sign-in again.')
  return { ...rest, [PENDING]: true }
}
