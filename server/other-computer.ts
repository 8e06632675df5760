import { once } from 'node:events'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { createCodes } from '../companion/codes.ts'
import { openDevices } from '../companion/devices.ts'
import { phoneRequests } from '../companion/phone-requests.ts'
import { createVisits } from '../companion/visits.ts'
import type { Certificate } from './certificates.ts'

/** The companion of another computer of the person's, at a secure address. This app can become that one's window. */
export function openOtherComputer({
  name,
  dataDir,
  host,
  certificate,
  server,
}: {
  readonly name: string
  readonly dataDir: string
  readonly host: string
  readonly certificate: Certificate
  /** That computer's own, and how it knows this companion. */
  readonly server: Parameters<typeof phoneRequests>[0]['server']
}) {
  const devices = openDevices(join(dataDir, 'companion-devices.json'))
  const codes = createCodes()
  const visits = createVisits()
  const saveKey = async () => ({ status: 403, body: { error: 'keys are changed at that computer' } })
  const room = phoneRequests({ from: 'anywhere', name, devices, codes, visits, saveKey, server, version: undefined })
  let open: ReturnType<typeof createServer> | undefined

  return {
    devices,
    /** Lets one device in. */
    code(): string {
      codes.open()
      return codes.shown()?.code ?? ''
    },
    /** Ends a device's right to come, and whatever it listens to. */
    remove(id: string) {
      devices.remove(id)
      visits.end(id)
    },
    async start(port: number): Promise<number> {
      if (open?.listening) return port
      open = createServer(certificate, async (request, response) => {
        try {
          await room.answer(request, response)
        } catch {
          response.destroy()
        }
      })
      if (room.connect) open.on('upgrade', room.connect)
      open.listen(port, host)
      await once(open, 'listening')
      return (open.address() as AddressInfo).port
    },
    stop() {
      open?.close()
      open?.closeAllConnections()
    },
  }
}
