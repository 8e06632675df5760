import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { createServerFetch } from './server-fetch.ts'

test('whatever becomes of a request to the server, its asker is told', async (t) => {
  const listening = createServer((request, response) => {
    const { url, headers } = request
    if (url === '/file') request.on('data', (part) => response.end(`${headers['content-length']} ${part}`))
    if (url === '/half') response.write('half')
    if (url === '/none') response.writeHead(204).end()
  }).listen(0, '127.0.0.1')
  t.after(() => listening.close())
  await once(listening, 'listening')
  const { port } = listening.address() as AddressInfo
  const server = { port, ready: true, proc: undefined, conflictOnly: false, stuck: false }
  const toServer = createServerFetch({ server, packaged: false })
  const at = `http://127.0.0.1:${port}`

  assert.equal((await toServer(`${at}/none`, {})).status, 204)
  const file = { method: 'POST', body: new Blob(['years']), headers: { 'content-length': '5' } }
  assert.equal(await (await toServer(`${at}/file`, file)).text(), '5 years')
  assert.equal(await (await toServer(`${at}/file`, { method: 'DELETE', body: 'all' })).text(), '3 all')
  const over = new AbortController()
  const half = await toServer(`${at}/half`, { signal: over.signal })
  const silent = toServer(`${at}/silent`, { method: 'PUT', body: 'x', signal: over.signal })
  const ends = [assert.rejects(half.text()), assert.rejects(silent, { name: 'AbortError' })]
  over.abort()
  await Promise.all(ends)
  await assert.rejects(toServer(`${at}/late`, { signal: over.signal }), { name: 'AbortError' })

  listening.closeAllConnections()
  await new Promise((closed) => listening.close(closed))
  await assert.rejects(toServer(`${at}/gone`, { method: 'PUT', body: 'x' }), { code: 'ECONNREFUSED' })
})
