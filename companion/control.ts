import { answerJson, isSame, readBody, refuse } from './answers.ts'
import type { Codes } from './codes.ts'
import type { Device, Devices } from './devices.ts'
import type { Door, Room } from './door.ts'
import type { Visits } from './visits.ts'

type Given = Readonly<Record<string, unknown>>

/** What the app has this program do. Nobody else knows the token. */
export function controlRoutes({
  devices,
  codes,
  near,
  visits,
  token,
  port,
  routes,
}: {
  readonly devices: Devices
  readonly codes: Codes
  /** Where phones on the same network come in. */
  readonly near: Door
  readonly visits: Visits
  readonly token: () => string
  readonly port: number
  /** The ways in that this computer itself listens for. */
  readonly routes: readonly string[]
}): Room {
  let hostedUrl: unknown = null
  openFor(routes.some(Boolean))

  function openFor(isOn: boolean) {
    if (isOn) near.open()
    else near.close()
  }
  const state = () => ({
    ...{ pid: process.pid, port, hostedUrl, devices: devices.all(), connectedDeviceIds: visits.devices() },
    ...{ pairing: codes.shown(), e2e: { enabled: false } },
    ...(devices.isUnreadable() && { devicesUnreadable: true }),
    ...(near.trouble() && { error: near.trouble() }),
  })
  const allow = (more: Partial<Device>) => (_: Given, id: string) => devices.change(id, more)

  const onAll: Readonly<Record<string, (given: Given, expected: string | null) => void>> = {
    'GET /state': () => {},
    'PUT /hosted-endpoint': ({ url }) => {
      hostedUrl = url
    },
    'PUT /routes': ({ wifi, tailscale }) => openFor(wifi === true || tailscale === true),
    'POST /pairing': codes.open,
    'POST /pairing/renew': codes.renew,
    'DELETE /pairing': (_, expected) => codes.close(expected),
  }
  const onDevice: Readonly<Record<string, (given: Given, id: string) => void>> = {
    'DELETE '(_, id) {
      devices.remove(id)
      visits.end(id)
    },
    'PUT /routes'({ routes }, id) {
      devices.change(id, { routes: routes === 'local' ? 'local' : 'any' })
      visits.end(id)
    },
    'POST /cloud-desktop': allow({ cloudDesktop: true }),
    'DELETE /cloud-desktop'(_, id) {
      devices.change(id, { cloudDesktop: false })
      visits.end(id)
    },
    'POST /browser-control': allow({ browserControl: true }),
    'DELETE /browser-control': allow({ browserControl: false }),
  }

  return {
    async answer(request, response) {
      if (!isSame(token(), request.headers['x-marlzelk-control-token'])) return refuse(response, 403, 'not yours')
      const { pathname, searchParams } = new URL(request.url ?? '/', 'http://control')
      const [, id, what] = /^\/devices\/([\w-]{1,64})(\/[\w-]+)?$/.exec(pathname) ?? []
      const given = (await readBody(request)) ?? {}
      try {
        if (id) {
          const run = onDevice[`${request.method} ${what ?? ''}`]
          if (!run || !devices.find(id)) return refuse(response, 404, 'no such device')
          run(given, id)
        } else {
          const run = onAll[`${request.method} ${pathname}`]
          if (!run) return refuse(response, 404, 'no such thing')
          run(given, searchParams.get('expectedToken'))
        }
        answerJson(response, 200, state())
      } catch (error) {
        refuse(response, 500, (error as Error).message)
      }
    },
  }
}
