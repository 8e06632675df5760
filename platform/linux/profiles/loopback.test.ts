import assert from 'node:assert/strict'
import type { IncomingHttpHeaders } from 'node:http'
import { test } from 'node:test'
import { isAskedHere, isLoopback } from './loopback.ts'

test('knows this computer in every spelling that an address can have', () => {
  const here = ['localhost', 'LOCALHOST.', 'a.b.localhost', '127.0.0.1', '127.9.9.9', '127.1', '0x7f.1', '2130706433']
  here.push('017700000001', '0', '0.0.0.0', '[::1]', '[0:0::1]', '[::]', '[::ffff:127.0.0.1]', '[::ffff:7f00:1]')
  for (const host of here) assert.equal(isLoopback(new URL(`http://${host}/`).hostname), true, host)

  const elsewhere = [
    'localhost.example.com',
    'notlocalhost',
    '128.0.0.1',
    '10.0.0.1',
    '[::2]',
    '[::ffff:10.0.0.1]',
    '127.0.0.1.example.com',
  ]
  for (const host of elsewhere) assert.equal(isLoopback(new URL(`http://${host}/`).hostname), false, host)
})

test('tells the requests of this computer’s pages from those of pages elsewhere', () => {
  const [here, elsewhere] = ['http://127.0.0.1:8799', 'https://server.example']
  const site = { 'sec-fetch-site': 'cross-site' }
  const fromHere = [
    { ...site, 'sec-fetch-dest': 'document', referer: elsewhere },
    { 'sec-fetch-site': 'same-origin' },
    { ...site, referer: `${here}/chat` },
    { ...site, origin: 'null', referer: here },
    { origin: here },
    { 'upgrade-insecure-requests': '1' },
  ]
  const others = [{}, site, { ...site, origin: 'null' }, { origin: elsewhere, referer: here }, { referer: elsewhere }]
  const allowed = (all: IncomingHttpHeaders[], ...pages: string[]) =>
    all.filter((one) =>
      isAskedHere(
        one,
        '127.0.0.1:9000',
        pages.map((url) => ({ url, hasSite: false })),
      ),
    )
  assert.deepEqual(allowed(fromHere, elsewhere), fromHere)
  assert.deepEqual(allowed(others, elsewhere), [])
  assert.deepEqual(allowed(others, here, elsewhere), [])
  // Chat apps don't say where they are.
  const nameless = others.slice(0, 3)
  assert.deepEqual(allowed(others, here, 'about:blank'), nameless)
  // Nor need a site that is shown beside them.
  for (const [host, all] of [
    ['127.0.0.1:9000', []],
    ['127.0.0.1:8799', nameless],
  ] as const)
    assert.deepEqual(
      others.filter((one) => isAskedHere(one, host, [{ url: here, hasSite: true }])),
      all,
    )
})
