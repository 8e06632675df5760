import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { createMemoryShell } from '../../platform/memory/shell.ts'
import { until } from '../../test/support/app.ts'
import { asleepAnswer, createCloudPowerGate } from '../cloud/clouds/power-gate.ts'
import { createCookieRequests } from '../ground/cookie-requests.ts'
import { englishText } from '../ground/words/native-text.ts'
import { openFilesSync } from './open-files-sync.ts'

test('My Cloud falls asleep while the app waits there for changes, and the app lives on', async (t) => {
  const cloud = createServer(({ url }, answer) => {
    if (url?.startsWith('/api/sync/changes')) answer.writeHead(503, { 'x-kiv-cloud-power': 'asleep' })
    answer.end('{}')
  })
  await new Promise<void>((done) => void cloud.listen(0, '127.0.0.1', done))
  t.after(() => cloud.close())
  const origin = `http://127.0.0.1:${(cloud.address() as AddressInfo).port}`
  const gate = createCloudPowerGate()
  const { shell } = createMemoryShell()
  const files = openFilesSync({
    shell,
    env: {},
    cookieRequests: createCookieRequests(fetch),
    ownFolders: () => [],
    mainWindow: { current: () => undefined },
    account: {
      gate,
      client: () => ({ state: () => ({ account: { id: 'ana' } }) }),
      myCloud: () => origin,
      powerChecked: async () => true,
      fallsAsleep(answer: Response) {
        if (asleepAnswer(answer)) gate.hold()
        return asleepAnswer(answer)
      },
    },
    lending: { now: () => undefined, takesMore: () => false },
    log() {},
    ...englishText,
  } as unknown as Parameters<typeof openFilesSync>[0])
  t.after(files.close)
  files.start()
  await until('My Cloud to sleep', gate.asleep)
  // A failure that nobody caught would end the app now, as it ends this test.
  await new Promise((next) => setImmediate(next))
})
