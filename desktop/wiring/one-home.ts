import { join } from 'node:path'
import { cloudPlanDisk } from '../cloud/clouds/my-cloud.ts'
import type { MoveLine, SendPages } from '../moves/cloud-send/send-pages.ts'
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
  teamMove,
  t,
  log,
}: Ground & {
  localServer: ReturnType<typeof wireLocalServer>
  mainWindow: ReturnType<typeof wireMainWindow>
  senders: ReturnType<typeof wireSenders>
  account: Account
  /** The line of a bot on its way into a team. */
  teamMove: () => MoveLine | undefined
}) {
  const { hub, life, profiles } = shell
  const page = () => mainWindow.current()?.page
  function shown() {
    const origin = URL.parse(page()?.url() ?? '')?.origin
    if (origin === mainWindow.localOrigin()) return 'local'
    return origin !== undefined && origin === account.myCloud() ? 'cloud' : undefined
  }

  async function open() {
    const [
      { createCloudSend },
      { createMyCloudTarget },
      { createSendRecords },
      { createCarriers },
      { createSendPages },
    ] = await Promise.all([
      import('../moves/cloud-send/cloud-send.ts'),
      import('../moves/cloud-send/my-cloud.ts'),
      import('../moves/cloud-send/send-records.ts'),
      import('../moves/cloud-send/carriers.ts'),
      import('../moves/cloud-send/send-pages.ts'),
    ])
    const pages = createSendPages({ shown, page, send: () => send, lines: { teamMove } })
    const send = createCloudSend({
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
    return { send, pages }
  }

  /** The launch doesn't wait for all this to load: it comes when it is first needed. */
  let opened: ReturnType<typeof open> | undefined
  const sending = () => {
    opened ??= open()
    return opened
  }

  const channels: Readonly<Record<string, (pages: SendPages, given: unknown) => unknown>> = {
    'cloud-send:notice': (pages) => pages.notice(),
    'cloud-send:dismiss': (pages, signature) => pages.dismiss(String(signature)),
    'cloud-send:move-retry': (pages) => pages.retryMove(),
  }
  for (const [channel, answer] of Object.entries(channels)) {
    hub.answer(
      channel,
      senders.cloudPageSender(channel, async (_, given) => answer((await sending()).pages, given)),
    )
  }

  return {
    sending,
    /** Tells the page on screen how the moves stand, once it has asked. */
    tell: () => void opened?.then(({ pages }) => pages.tell()),
  }
}
