import assert from 'node:assert/strict'
import { test } from 'node:test'
import { paneMessageToMain, paneMessageToServer } from './browser-pane-wire.ts'
import { PANE_MESSAGE } from './pane-message.ts'

const partition = `persist:kiv-pane-${'a1'.repeat(12)}`
const open = { browser: 'bot:a', partition, egress: 1080, downloads: '/data/downloads', identity: 'native' }
const cookie = {
  url: 'https://a.example/',
  ...{ name: 'sid', value: 'x', path: '/', secure: true, httpOnly: true, sameSite: 'lax' },
}
const cdp = { browser: 'bot:a', req: 1, tab: 'p1', method: 'Page.captureScreenshot', params: {} }
const source = { id: 'firefox', name: 'Firefox', engine: 'firefox', profiles: [{ id: 'x', name: 'Me' }] }
const asked = { req: 1, botId: 'a', threadId: null, site: 'https://a.example' }

/** For each operation what is taken, and what of it a single wrong field makes of it. */
type Cases = readonly (readonly [op: string, fields: object, wrong: readonly object[]])[]
const toMain: Cases = [
  ['hello', {}, [{ tab: 'p0' }]],
  [
    'open',
    open,
    [
      { partition: 'persist:other' },
      { egress: 0 },
      { egress: 65_536 },
      { egress: undefined },
      { downloads: 'downloads' },
      { downloads: '/../x' },
      { downloads: 'C:\\data\\..' },
      { identity: 'other' },
      { browser: 'bot:' },
    ],
  ],
  ['create', { browser: 'bot:a', req: 1, url: 'about:blank' }, [{ req: 0 }, { req: 1.5 }, { url: 'x'.repeat(8193) }]],
  [
    'cdp',
    cdp,
    [
      { tab: 'p0' },
      { tab: 'p01' },
      { tab: 'p12345678901' },
      { method: 'captureScreenshot' },
      { method: 'Page.capture_1' },
      { params: [] },
      { session: null },
    ],
  ],
  ['resolved', { req: 1, browser: null }, [{ browser: 7 }]],
  [
    'set-cookies',
    { req: 1, partition, cookies: Array(2000).fill(cookie) },
    [
      { cookies: Array(2001).fill(cookie) },
      { cookies: [cookie, { ...cookie, value: 'x'.repeat(4094) }] },
      { cookies: [{ ...cookie, url: 'file:///x' }] },
      { partition: 'persist:other' },
    ],
  ],
  ['cookie-sources-result', { req: 1, sources: [source] }, [{ sources: [{ ...source, engine: 'other' }] }]],
  ['cookie-offer-result', { req: 1, offered: false, reason: 'x'.repeat(32) }, [{ reason: 'x'.repeat(33) }]],
]
const toServer: Cases = [
  ['answer', { req: 1, error: { message: 'no' } }, [{ error: undefined }, { result: [] }]],
  ['which', { req: 1, botId: 'a', threadId: null }, [{ threadId: undefined }, { botId: '../a' }]],
  ['cookie-import', { ...asked, source: 'firefox', profile: 'x' }, [{ source: '../x' }, { profile: '' }]],
  ['failed', { error: 'no', reason: 'no-window' }, [{ reason: 'other' }]],
]

test('each end takes what is whole and meant for it, and drops the rest', () => {
  for (const [read, other, cases] of [
    [paneMessageToMain, paneMessageToServer, toMain],
    [paneMessageToServer, paneMessageToMain, toServer],
  ] as const)
    for (const [op, fields, wrong] of cases) {
      const message = { type: PANE_MESSAGE, op, ...fields, later: 'field' }
      assert.equal(read(message), message, op)
      if (op !== 'hello') assert.equal(other(message), undefined, op)
      for (const field of wrong)
        assert.equal(read({ ...message, ...field }), undefined, `${op} ${JSON.stringify(field)}`)
    }
  for (const raw of [undefined, [], { op: 'hello' }, { type: PANE_MESSAGE, op: 'other' }])
    assert.equal(paneMessageToMain(raw), undefined)
})
