import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { World } from '../server/world.ts'

/** An address that turns the world's Tailscale off and on. */
export async function tailscaleSwitch({ state, change }: World['tailscale'], end: (run: () => unknown) => void) {
  const server = createServer(({ url }, response) => {
    // Browsers ask for an icon as well.
    if (url !== '/') return void response.writeHead(404).end()
    const isOn = state().state !== 'Running'
    change({ state: isOn ? 'Running' : 'Stopped' })
    response.end(`Tailscale is ${isOn ? 'on' : 'off'}.`)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  end(() => server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}
