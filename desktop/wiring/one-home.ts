import { join } from 'node:path'
import { cloudPlanDisk } from '../cloud/clouds/my-cloud.ts'
import type { CloudSend } from '../moves/cloud-send/cloud-send.ts'
import { createSendPages } from '../moves/cloud-send/send-pages.ts'
import type { Account } from './account.ts'
import type { Ground } from './ground.ts'
import type { wireLocalServer } from './local-server.ts'
import type { wireMainWindow } from './main-window.ts'
import type { wireSenders } from './senders.ts'

/** What this computer answers within, unless a request asks for much work. */
const LOCAL_MS = 30_000

/** The person's bots on their way to My Cloud. */
export function wireOneHome({
  shell,
  cookieRequests,
  localServer,
  mainWindow,
  senders,
  account,
  t,
  log,
}: Ground & {
  localServer: ReturnType<typeof wireLocalServer>
  mainWindow: ReturnType<typeof wireMainWindow>
  senders: ReturnType<typeof wireSenders>
  account: Account
}) {
  const { hub, life, profiles } = shell
  const page = () => mainWindow.current()?.page
  let sending: Promise<CloudSend> | undefined

  /** None of this is needed before a page asks: the launch doesn't wait for it to load. */
  async function open() {
    const [{ createCloudSend }, { createMyCloudTarget }, { createSendRecords }, { createCarriers }] = await Promise.all(
      [
        import('../moves/cloud-send/cloud-send.ts'),
        import('../moves/cloud-send/my-cloud.ts'),
        import('../moves/cloud-send/send-records.ts'),
        import('../moves/cloud-send/carriers.ts'),
      ],
    )
    return createCloudSend({
      source: {
        ask: (route, { method, timeoutMs = LOCAL_MS }) =>
          localServer.request(route, { method, silenceMs: timeoutMs, wholeMs: timeoutMs }),
        secret: localServer.secret,
      },
      cloud: createMyCloudTarget({
        home() {
          const [origin, client] = [account.myCloud(), account.client()]
          return origin && client ? { origin, grant: () => client.pairHome() } : undefined
        },
        asleep: account.gate.asleep,
        cookieFetch: cookieRequests.fetch,
        reconnect: account.reconnectCloud,
        fetch: profiles.get().fetch,
      }),
      records: createSendRecords({ path: join(life.folder('data'), 'cloud-send.json'), log }),
      carriers: createCarriers({
        room: {
          disk() {
            const state = account.client()?.state()
            return state && cloudPlanDisk(state)
          },
          grow: async (sizeGb) => (await account.opened()).growDisk(sizeGb),
        },
      }),
      onChange: pages.tell,
      t,
    })
  }
  const send = () => {
    sending ??= open()
    return sending
  }

  const pages = createSendPages({
    hub,
    guard: senders.cloudPageSender,
    shown() {
      const origin = URL.parse(page()?.url() ?? '')?.origin
      if (!origin) return undefined
      if (origin === mainWindow.localOrigin()) return 'local'
      return origin === account.myCloud() ? 'cloud' : undefined
    },
    page,
    send,
    lines: {},
  })

  return { send, publish: pages.publish }
}
