import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import type { Asked } from '../http.ts'
import type { Place } from './place.ts'
import { rows } from './rows/in-place.ts'

test('a place that is asked in place can’t have this computer’s server ask somebody else', async (t) => {
  const asked: string[] = []
  const server = createServer(({ url = '' }, response) => {
    asked.push(url)
    response.writeHead(307, { location: '/of-another-program' }).end()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close().closeAllConnections())
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const elsewhere = { at: () => ({ origin, token: 't' }) }
  const post = rows({ kind: 'computer', elsewhere } as unknown as Place).find(({ at }) => at.startsWith('POST'))
  const answer = await post?.answer({
    path: { place: 's1', rest: 'api/bots/b/messages' },
    query: new URLSearchParams(),
    headers: {},
    body: Buffer.from('{}'),
    gone: new AbortController().signal,
  } as unknown as Asked<never>)
  assert.deepEqual([(answer as { status: number }).status, asked], [502, ['/api/bots/b/messages?']])
})
