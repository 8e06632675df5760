import { existsSync } from 'node:fs'
import { onFirstUse } from '../ground/first-use.ts'
import { NO_ORGANIZATION, remotePolicyAllows } from '../phone/remote-policy.ts'
import type { TailnetShareState, TailscaleRoute } from '../phone/tailnet/tailnet-share.ts'
import type { PrivateReceiver } from '../this-computer/server-child/private-port.ts'
import type { Ground } from './ground.ts'

/** This computer, open to the person's others on their tailnet. Nothing of it is loaded before somebody wants it. */
export function wireTailnet({
  path,
  launch,
  server,
  route,
  changed,
  log,
}: Pick<Ground, 'path' | 'launch' | 'server' | 'log'> & {
  /** What the person chose. */
  route: () => TailscaleRoute | undefined
  changed: (state: TailnetShareState) => void
}) {
  const marker = path('tailnet-serve.marker')
  const share = onFirstUse(async () => {
    const { createTailnetShare } = await import('../phone/tailnet/tailnet-share.ts')
    return createTailnetShare({
      route,
      server: () => (server.ready && server.proc ? { child: server.proc, port: server.port } : undefined),
      allowed: () => remotePolicyAllows(NO_ORGANIZATION),
      serve: { marker },
      changed,
      log,
    })
  })
  let hasBegun = false

  /** Settles once this computer is as open as the person wants it. */
  const apply = async () => (launch.quitting ? undefined : (await share.open()).apply())
  async function serverReady() {
    // A killed app can have left something behind.
    if (hasBegun && (share.opened() || route()?.computers || existsSync(marker))) await apply()
  }
  const receiver: PrivateReceiver = {
    name: 'tailnet share',
    receive: (child, message) => share.opened()?.receive(child, message) === true,
  }

  return {
    receiver,
    apply,
    state: () => share.opened()?.state(),
    /** Once the first window is there. */
    start() {
      hasBegun = true
      return serverReady()
    },
    serverReady,
    close: () => void share.opened()?.stop(),
  }
}
