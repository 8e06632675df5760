import { OWN_ADDRESS } from './support/tailnet-network.ts'
import './support/app-turn.ts'
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { askThere } from '../desktop/phone/remote-client/ask-there.ts'

const skip = !process.env.KIV_TEST_IN_OWN_NETWORK && 'needs a network of its own'
test('another computer’s token stays in the tailnet, wherever that one’s name leads', { skip }, async (t) => {
  const tools = mkdtempSync(join(tmpdir(), 'names-'))
  t.after(() => rmSync(tools, { recursive: true }))
  process.env.PATH = `${tools}:${process.env.PATH}`
  const lead = (address: string) =>
    writeFileSync(join(tools, 'getent'), `#!/bin/sh\necho '${address} STREAM'\n`, { mode: 0o755 })
  const came: unknown[] = []
  const server = createServer(({ headers, socket }, answer) => {
    came.push([socket.localAddress, headers.authorization])
    answer.end('hello')
  }).listen(8810, '0.0.0.0')
  await once(server, 'listening')
  t.after(() => server.close())

  async function ask() {
    const headers = { authorization: 'Bearer secret' }
    const asking = askThere('http://desk.tail1.ts.net:8810', '/api/bots', { method: 'GET', headers }).end()
    const [answer] = (await once(asking, 'response')) as [IncomingMessage]
    return (await answer.toArray()).join('')
  }
  lead(OWN_ADDRESS)
  assert.equal(await ask(), 'hello')
  for (const address of ['127.0.0.1', '100.64.0.9']) {
    lead(address)
    await assert.rejects(ask())
  }
  assert.deepEqual(came, [[OWN_ADDRESS, 'Bearer secret']])
})
