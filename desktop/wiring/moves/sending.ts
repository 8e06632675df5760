import { cloudPlanDisk } from '../../cloud/clouds/my-cloud.ts'
import { createCarriers } from '../../moves/cloud-send/carriers/carriers.ts'
import { type CloudSend, createCloudSend } from '../../moves/cloud-send/cloud-send.ts'
import { createMyCloudTarget } from '../../moves/cloud-send/my-cloud.ts'
import { createSendPages } from '../../moves/cloud-send/send-pages.ts'
import { createSendRecords } from '../../moves/cloud-send/send-records.ts'
import type { Everywhere } from '../everywhere.ts'
import type { openLeavingHome } from './leaving-home.ts'

/** What this computer sends to My Cloud, and what the two pages hear of it and of the moves. */
export function wireSending({
  path,
  cookieRequests,
  mainWindow,
  account,
  source,
  unsent,
  lines,
  t,
  log,
}: Pick<Everywhere, 'path' | 'cookieRequests' | 'mainWindow' | 'account' | 't' | 'log'> &
  Pick<ReturnType<typeof openLeavingHome>, 'source' | 'unsent'> &
  Pick<Parameters<typeof createSendPages>[0], 'lines'>) {
  const page = () => mainWindow.current()?.page
  function shown() {
    const origin = URL.parse(page()?.url() ?? '')?.origin
    if (origin === mainWindow.localOrigin()) return 'local'
    return origin !== undefined && origin === account.myCloud() ? 'cloud' : undefined
  }
  const pages = createSendPages({ shown, page, send: () => send, lines })
  const send: CloudSend = createCloudSend({
    source,
    cloud: createMyCloudTarget({
      home: account.sessions.myCloud,
      asleep: account.gate.asleep,
      cookieFetch: cookieRequests.fetch,
      reconnect: account.reconnectCloud,
      sessionAt: account.sessions.at,
    }),
    records: createSendRecords({ path: path('cloud-send.json'), log }),
    carriers: createCarriers({
      unsent,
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
  return { send, pages, shown }
}
