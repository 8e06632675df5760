import { hostname } from 'node:os'
import { reasonOf } from '../ground/steps.ts'
import { withoutSettingsPending } from '../organization/portal/entry.ts'
import { answerRows } from '../pages/senders/channel-rows.ts'
import { localOnly } from '../pages/senders/local-origin.ts'
import { displayName } from '../phone/display-name.ts'
import {
  desktopCompanionAccess,
  withDesktopCompanionAccess,
  withoutDesktopCompanionAccess,
} from '../phone/remote-client/access.ts'
import type { DesktopCompanionRelay } from '../phone/remote-client/relay.ts'
import { drawMutationToken } from '../this-computer/server-child/desktop-mutation-token.ts'
import { RELAY_PORTS } from '../this-computer/server-child/local-server.ts'
import type { wireCredentials } from './credentials.ts'
import type { Everywhere } from './everywhere.ts'

/** This app as another computer's window: the way there, and the way back to an app of its own. Both take a new start. */
export function wireRemoteClient({
  shell: { hub, dropChildAhead },
  env,
  otherComputer,
  server,
  stages,
  tell,
  credentials,
  mainWindow,
  senders,
  t,
  log,
}: Everywhere & { readonly credentials: ReturnType<typeof wireCredentials> }) {
  let relay: DesktopCompanionRelay | undefined
  const saved = () => desktopCompanionAccess(credentials.read(), env)

  /** What pages may know: never the token. */
  function state() {
    const access = saved()
    if (!access) return { active: false }
    const { endpoint, serverName, deviceId } = access
    return { active: true, endpoint, serverName, deviceId }
  }
  hub.answer('desktop-remote:state', state)

  async function pair(address: unknown, code: unknown) {
    // A code counts once. So first it must be sure that what it brings can be kept.
    await credentials
      .update((keys) => keys)
      .catch((cause) => {
        throw new Error(t('native.credentials.accessNotKept'), { cause })
      })
    const { pairDesktopCompanion } = await import('../phone/remote-client/pairing.ts')
    const deviceName = `${displayName(hostname())} desktop`
    const access = await pairDesktopCompanion({ address: String(address), code: String(code), deviceName, env })
    await credentials.update((keys) => withoutSettingsPending(withDesktopCompanionAccess(keys, access)))
  }
  const changes: Readonly<Record<string, (...given: unknown[]) => Promise<unknown>>> = {
    'desktop-remote:pair': pair,
    'desktop-remote:disconnect': () => credentials.update(withoutDesktopCompanionAccess),
  }
  answerRows(
    hub,
    Object.entries(changes).map(([channel, change]) => ({
      channel,
      guard: localOnly,
      async answer(from, ...given) {
        senders.requireMainWindowSender(from)
        await change(...given)
        mainWindow.relaunch()
        return state()
      },
    })),
  )

  return {
    /** Once the saved keys are read: this holds until the app ends. */
    recall() {
      const access = saved()
      if (!access) return
      otherComputer.set(access)
      tell.homeChanged()
    },
    /** In place of this computer's server. */
    async start() {
      dropChildAhead()
      const access = otherComputer.get()
      if (!access) return
      const ownerToken = drawMutationToken()
      try {
        const [{ startDesktopCompanionRelay }, { pageFile }] = await Promise.all([
          import('../phone/remote-client/relay.ts'),
          import('../../server/page-files.ts'),
        ])
        relay = await startDesktopCompanionRelay({
          ...{ access, pageFile, ownerToken },
          // On a computer that many people share, others can have all of the usual ones.
          ports: [...RELAY_PORTS, 0],
        })
        Object.assign(server, { port: relay.port, ready: true, relayToken: ownerToken })
        stages.reached('server_ready', { reason: 'relay' })
        log(`this app is another computer's window; relay port=${relay.port}`)
      } catch (error) {
        server.ready = false
        log(`desktop companion relay failed: ${reasonOf(error)}`)
      }
    },
    close: () => relay?.close(),
  }
}
