import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Fetch } from '../../ground/requests.ts'
import { checkServer, type ServerCheck } from './check-server.ts'
import { SomebodyElse } from './known-servers.ts'

const failing = (cause: string) => ({ kind: 'failing', cause }) as ServerCheck
const broken = (code: string) => new TypeError('fetch failed', { cause: Object.assign(new Error(), { code }) })
const described = { environmentId: 'one', version: '0.1.140', capabilities: { install: 'docker' } }

test('what a server and the window’s sign-in there answer says how it is', async () => {
  const attic = 'http://192.168.1.20:8799'
  const said = (body: unknown) => () => Response.json(body)
  const status = (code: number) => () => new Response('<p>', { status: code })
  const ends = (error: Error) => () => Promise.reject(error)
  const signedIn = said({ kind: 'session' })
  const ok = { kind: 'ok', version: '0.1.140', install: 'docker' } as const
  const signedOut = { kind: 'blocked', reason: 'signedOut' } as const
  type Answering = () => Response | Promise<Response>
  const cases: [what: string, Answering, Answering, ServerCheck][] = [
    ['both', said(described), signedIn, ok],
    [
      'an odd description',
      said({ environmentId: 'one', version: 3, capabilities: { install: 'by magic' } }),
      signedIn,
      { kind: 'ok', version: null, install: null },
    ],
    ['no listener', ends(broken('ECONNREFUSED')), signedIn, failing('refused')],
    ['a gateway', status(502), signedIn, failing('proxy')],
    ['a web page', status(200), signedIn, failing('notZelk')],
    ['no name of its own', said({ app: 'another' }), signedIn, failing('notZelk')],
    ['an ended session', said(described), status(401), signedOut],
    ['taken for its own machine', said(described), said({ kind: 'loopback' }), signedOut],
    ['a stopping server', said(described), status(503), failing('proxy')],
    ['a fault', said(described), status(500), failing('unreachable')],
    ['a stranger', said(described), ends(new SomebodyElse()), failing('notZelk')],
  ]
  for (const [what, first, second, expected] of cases) {
    const found = await checkServer(attic, { fetch: async () => first(), cookieFetch: async () => second() })
    assert.deepEqual(found, expected, what)
  }

  const never: Fetch = () => assert.fail('nothing may go there')
  assert.deepEqual(await checkServer('http://zelk.example', { fetch: never, cookieFetch: never }), {
    kind: 'blocked',
    reason: 'insecure',
  })
})
