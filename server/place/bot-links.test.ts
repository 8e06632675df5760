import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMadeUpClock } from '../../test/support/made-up-clock.ts'
import { realRandom } from '../random.ts'
import { openStore } from '../workspace/store.ts'
import { createBotLinks } from './bot-links.ts'

test('a linked place that answers without end doesn’t fill this computer’s memory', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'links-'))
  const store = openStore(join(folder, 'store'), { diskFull: () => false })
  const clock = createMadeUpClock()
  const ended = Promise.withResolvers<string>()
  let sent = 0
  const endless = new ReadableStream({
    pull(stream) {
      stream.enqueue(new Uint8Array(65_536))
      sent += 65_536
      if (sent < 2 ** 24) return
      ended.resolve('read to its end')
      stream.close()
    },
    cancel: () => ended.resolve('called off'),
  })
  const links = createBotLinks({
    ...{ store, clock, random: realRandom, fetch, identity: () => 'me', name: 'Mac' },
    askSigned: async () => new Response(endless),
  })
  t.after(() => {
    links.rest()
    store.close()
    rmSync(folder, { recursive: true })
  })
  links.keep({ id: 's1', origin: 'https://garage.example', token: 't', peer: { id: 'garage', name: 'Garage' } })
  await clock.pass(30_000)
  assert.equal(await ended.promise, 'called off')
})
