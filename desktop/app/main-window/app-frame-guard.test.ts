import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Frame, Navigation } from '../../../platform/pages.ts'
import { appFrameNavigationAllowed } from './app-frame-guard.ts'

const frame = (id: string, origin: string, parent?: Frame) =>
  ({ id, main: !parent, origin: () => origin, parent: () => parent }) as Frame
const page = frame('page', 'http://127.0.0.1:8799')
const app = frame('app', 'null', page)
const go = (url: string, from: Frame, initiator?: Frame) =>
  appFrameNavigationAllowed({ url, frame: from, redirect: false, initiator } as Navigation)

test('a sandboxed app stays in its own document, unless the page that holds it gives it an address', () => {
  const site = 'https://x.example/'
  for (const own of ['about:srcdoc', 'about:blank', 'about:srcdoc#totals']) assert.ok(go(own, app, app))
  for (const url of [site, 'http://127.0.0.1:8799/api', 'data:,x', 'file:///x', 'about:srcdocx', ''])
    assert.ok(!go(url, app, app), url)
  assert.ok(go(site, app, page))
  assert.ok(!go(site, app))
  assert.ok(!go(site, frame('inner', 'null', app), app), 'the app itself holds no frame of its own')
  assert.ok(go(site, frame('preview', site, page), app), 'a frame with an origin is the window’s to judge')
  assert.ok(go(site, page))
  assert.ok(appFrameNavigationAllowed(undefined))
  const gone = { ...app, origin: () => assert.fail('gone') } as Frame
  assert.deepEqual([go(site, gone, page), go('about:srcdoc', gone)], [false, true])
})
