import type { TestContext } from 'node:test'
import { createCloudAccountClient } from '../../desktop/cloud/cloud-account/cloud-account.ts'
import { englishText } from '../../desktop/ground/words/native-text.ts'
import type { openWorld } from '../../server/world.ts'
import { openTestWorld } from './test-world.ts'

/** The computer on which the account's client runs, as the client is told of it. */
export const thisComputer = ({ fetch, clock }: World, { origin }: { readonly origin: string }) => ({
  platform: 'linux',
  deviceName: 'Attic',
  appVersion: '1.0.0',
  origin,
  env: { KIV_CLOUD_ORIGIN: origin },
  fetch,
  clock,
  random: () => 0.5,
  attended: () => false,
  t: englishText.t,
})
type World = Pick<Awaited<ReturnType<typeof openWorld>>, 'fetch' | 'clock'>

/** A world without sockets, in made-up time: Clouds, the hosted service, and the account's client beside them. */
export async function accountInWorld(t: TestContext, clouds: readonly string[] = ['My Cloud']) {
  const { world, clock } = await openTestWorld(t)
  const machines = await Array.fromAsync(clouds, (name) => world.cloud({ name }))
  const hosted = await world.hosted()
  const pages: string[] = []
  const file = { record: null as unknown }
  const account = createCloudAccountClient({
    store: {
      read: async () => file.record,
      async write(record) {
        file.record = record
      },
    },
    openBrowser: async (url) => pages.push(url),
    ...thisComputer(world, hosted),
    log: (line) => t.diagnostic(line),
  })

  const post = async (path: string, body: object, headers = {}) => {
    const answer = await world.fetch(hosted.origin + path, { method: 'POST', headers, body: JSON.stringify(body) })
    return { status: answer.status, body: JSON.parse(await answer.text()) }
  }
  return {
    account,
    world,
    machines,
    hosted,
    clock,
    file,
    /** What the browser was shown. */
    pages,
    post,
    /** The person approves this computer on the page that the browser shows. */
    async signIn(email = 'ana@example.com') {
      await account.start()
      const { enrollment } = await account.begin()
      const { status } = await post('/cloud/desktop/device', { code: enrollment?.userCode, email })
      await clock.pass(5_000)
      return status
    },
    /** What the service was asked, such as "POST pairing". */
    asked: () => hosted.asked().map(({ method, url }) => `${method} ${url.replace('/api/cloud/desktop/', '')}`),
  }
}
