import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, test } from 'node:test'
import type { Cookie } from '../../profiles.ts'
import { type NewCookie, readSetCookie, sentTo } from './cookies.ts'
import { createSessionFetch } from './session-fetch.ts'

test('reads Set-Cookie as a browser would', () => {
  const now = Date.parse('2030-01-01T00:00:00Z')
  const at = now / 1000
  const site = 'https://chat.example.com/a/b'
  const cases: [line: string, from: string, expected: Partial<Cookie> | undefined][] = [
    ['sid=1; HttpOnly; Secure', site, { name: 'sid', value: '1', path: '/a', secure: true, httpOnly: true }],
    ['t=a=b==; Path=/; SameSite=Lax', site, { name: 't', value: 'a=b==', path: '/', sameSite: 'lax' }],
    ['a=1; Domain=example.com', site, { domain: '.example.com' }],
    ['a=1; Domain=.Example.com', site, { domain: '.example.com' }],
    ['a=1; Domain=other.com', site, undefined],
    ['a=1; Domain=ample.com', site, undefined],
    ['a=1; Secure', 'http://example.com/', undefined],
    ['a=1; Secure', 'http://localhost:80/', { secure: true, path: '/' }],
    ['a=1; Domain=127.0.0.1', 'http://127.0.0.1/', { domain: undefined }],
    ['a=1; Max-Age=60; Expires=Thu, 01 Jan 1970 00:00:00 GMT', site, { expires: at + 60 }],
    ['a=; Expires=Thu, 01 Jan 1970 00:00:00 GMT', site, { value: '', expires: 1 }],
    ['a=; Max-Age=0', site, { expires: at }],
    ['a=1; Path=relative; Expires=nonsense', site, { path: '/a', expires: undefined }],
    ['lonely', site, { name: '', value: 'lonely' }],
    ['', site, undefined],
  ]
  for (const [line, from, expected] of cases) {
    const cookie: NewCookie | undefined = readSetCookie(line, new URL(from), now)
    assert.equal(cookie === undefined, expected === undefined, line)
    for (const [name, value] of Object.entries(expected ?? {}))
      assert.equal(cookie?.[name as 'name'], value, `${line}: ${name}`)
  }
})

test('sends a cookie to the addresses it is for, and no other', () => {
  const cookie = { domain: '.example.com', path: '/in', secure: true }
  const sent = ['https://example.com/in', 'https://a.example.com/in/x', 'wss://example.com/in?q']
  const kept = [
    'https://badexample.com/in',
    'https://example.com/inner',
    'https://example.com/',
    'http://example.com/in',
  ]
  for (const url of sent) assert.equal(sentTo(new URL(url))(cookie), true, url)
  for (const url of kept) assert.equal(sentTo(new URL(url))(cookie), false, url)
  assert.equal(sentTo(new URL('https://a.example.com/'))({ domain: 'example.com', path: '/', secure: false }), false)
})

test('follows redirects with the right cookies at each hop, and keeps those it gets', async () => {
  const asked: { at: string; method: string; headers: IncomingHttpHeaders }[] = []
  const server = createServer(({ url = '', method = '', headers }, response) => {
    asked.push({ at: headers.host + url, method, headers })
    const other = `http://localhost:${port}/end`
    if (url === '/start')
      response.writeHead(302, { location: '/next', 'set-cookie': ['fresh=1; HttpOnly', 'old=; Max-Age=0'] })
    if (url === '/next') response.writeHead(307, { location: other })
    response.end(url)
  })
  after(() => server.close())
  await once(server.listen(0), 'listening')
  const { port } = server.address() as AddressInfo
  const here = `http://127.0.0.1:${port}`

  const jar = new Map([['old', 'x']])
  const fetch = createSessionFetch({
    cookies: {
      list: async (url = '') =>
        new URL(url).hostname === '127.0.0.1'
          ? [...jar].map(([name, value]) => ({ name, value, domain: '', path: '/', secure: false, httpOnly: false }))
          : [],
    },
    write: async (_, { name, value, expires }) =>
      void (expires !== undefined && expires <= Date.now() / 1000 ? jar.delete(name) : jar.set(name, value)),
    userAgent: () => 'agent',
    changed: () => {},
  })

  const headers = { authorization: 'secret', origin: here, 'x-plain': 'yes' }
  const answer = await fetch(`${here}/start`, { method: 'POST', body: 'text', headers })
  assert.equal(await answer.text(), '/end')
  const [start, next, end] = asked
  assert.deepEqual([start?.headers.cookie, start?.headers.origin, start?.method], ['old=x', here, 'POST'])
  assert.deepEqual([next?.headers.cookie, next?.headers.authorization, next?.method], ['fresh=1', 'secret', 'GET'])
  assert.deepEqual([end?.at, end?.headers['x-plain']], [`localhost:${port}/end`, 'yes'])
  for (const name of ['cookie', 'authorization', 'origin']) assert.equal(end?.headers[name], undefined, name)

  assert.equal((await fetch(`${here}/start`, { redirect: 'manual' })).status, 302)
  await assert.rejects(fetch(`${here}/start`, { redirect: 'error' }), /redirected/)
  await assert.rejects(fetch(`${here}/start`, { signal: AbortSignal.abort() }), { name: 'AbortError' })
})
