import { PAIRING_TOKEN } from '../ground/token-forms.ts'
import { type Companion, ControlRefusal, PORT_TAKEN } from './companion/companion.ts'
import type { PairedDevices } from './companion/paired-devices.ts'
import type { CompanionState } from './companion/state.ts'
import type { PhoneLink } from './link.ts'
import { type RemotePolicy, remoteRefusal } from './remote-policy.ts'

/** A page names the device, and its name becomes part of a path. */
const isId = (id: unknown): id is string => typeof id === 'string' && /^[\w-]{1,64}$/.test(id)

/** Who may reach this computer: the code that lets a device in, the devices that are in, and what each may do. */
export function createPairing({
  link,
  devices,
  policy,
  isPortTaken,
}: {
  readonly link: Pick<PhoneLink, 'companion' | 'devicesChanged' | 'state' | 'touched' | 'whileAtRest'>
  readonly devices: Pick<PairedDevices, 'remove'>
  readonly policy: () => Promise<RemotePolicy>
  /** Whether a companion runs that isn't this app's. It would save the devices as it has them in its memory. */
  readonly isPortTaken: () => boolean
}) {
  /** Has a code opened, closed or renewed. */
  async function pair(companion: Companion, route: string): Promise<CompanionState> {
    const answer = await companion.control(route)
    link.devicesChanged()
    return link.state(answer)
  }
  async function failed(): Promise<CompanionState> {
    const state = await link.state()
    return { ...state, error: state.error ?? 'Phone pairing could not be updated.' }
  }
  /** Nothing where the companion doesn't run, or the device can't be one of its own. */
  async function change(id: unknown, method: string, what: string, body?: object) {
    if (isId(id)) await link.companion()?.control(`${method} /devices/${id}${what}`, body)
  }

  return {
    /** Closing with `expected` closes that code alone, and none that was opened since. */
    async open(open: boolean, expected?: unknown): Promise<CompanionState> {
      const refused = open && remoteRefusal(await policy())
      if (refused) throw new Error(refused)
      link.touched()
      const companion = link.companion()
      if (!companion) return link.state()
      const isToken = typeof expected === 'string' && PAIRING_TOKEN.test(expected)
      const only = expected === undefined ? '' : `?expectedToken=${isToken ? expected : 'invalid-pairing-token'}`
      return pair(companion, open ? 'POST /pairing' : `DELETE /pairing${only}`).catch(failed)
    },
    /** A fresh code, while somebody may still type the one before. */
    async renew(): Promise<CompanionState> {
      const companion = link.companion()
      if (!companion) return link.state()
      return pair(companion, 'POST /pairing/renew')
        .catch(() => pair(companion, 'POST /pairing'))
        .catch(failed)
    },

    async remove(id: unknown): Promise<CompanionState> {
      if (!isId(id)) return link.state()
      const companion = await link.whileAtRest(() => {
        if (isPortTaken()) throw new Error(PORT_TAKEN)
        devices.remove(id)
      })
      await companion?.control(`DELETE /devices/${id}`).catch((error) => {
        const isGone = error instanceof ControlRefusal && error.status === 404
        if (!isGone) throw error
      })
      link.devicesChanged()
      return link.state()
    },
    /** "local" keeps a device to the network at home and the tailnet. */
    async limit(id: unknown, routes: 'any' | 'local'): Promise<CompanionState> {
      await change(id, 'PUT', '/routes', { routes }).catch(() => {})
      link.devicesChanged()
      return link.state()
    },
    async allowCloudDesktop(id: unknown, allowed: boolean): Promise<CompanionState> {
      await change(id, allowed ? 'POST' : 'DELETE', '/cloud-desktop').catch(() => {})
      return link.state()
    },
    async allowBrowserControl(id: unknown, allowed: boolean): Promise<CompanionState> {
      await change(id, allowed ? 'POST' : 'DELETE', '/browser-control')
      return link.state()
    },
  }
}
