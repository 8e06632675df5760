import assert from 'node:assert/strict'
import { test } from 'node:test'
import { settle } from '../../../test/support/made-up-clock.ts'
import { createEmitter } from '../../emitter.ts'
import type { PageEvents } from '../../pages.ts'
import type { Session } from '../engine/session.ts'
import { createFrames } from './frames.ts'
import { createLoading } from './loading.ts'

test('a load that meets an engine on its way out waits for the next one', async () => {
  const sent: string[] = []
  const body = (name: string, ended: boolean) =>
    ({
      ended: () => ended,
      async send(method: string) {
        if (method !== 'Page.navigate') return
        sent.push(name)
        if (sent.length > 5) return new Promise(() => {})
        if (ended) throw new Error('the page is gone')
        return { loaderId: 'd' }
      },
    }) as unknown as Session
  let current = body('ended', true)
  const events = createEmitter<PageEvents>()
  const loading = createLoading({ events, frames: createFrames(1), session: async () => current })

  void loading.load('http://127.0.0.1/')
  await settle()
  assert.deepEqual(sent, ['ended'])
  current = body('next', false)
  loading.lost()
  await settle()
  assert.deepEqual(sent, ['ended', 'next'])
})

/** A page that tells of what happens, and answers as it is told to. */
function createBody(answer: (method: string) => Promise<object>) {
  const heard = new Map<string, (detail: object) => unknown>()
  const sent: string[] = []
  const body = {
    ended: () => false,
    on(method: string, run: (detail: object) => unknown) {
      heard.set(method, run)
      return () => {}
    },
    send(method: string, { url }: { url?: string } = {}) {
      if (url) sent.push(url)
      return answer(method)
    },
  } as unknown as Session
  return { body, sent, tell: (method: string, detail: object) => void heard.get(method)?.(detail) }
}

test('an error page that says late why it is there ends no newer load', async () => {
  const reason = Promise.withResolvers<object>()
  const { body, sent, tell } = createBody((method) =>
    method === 'Runtime.evaluate' ? reason.promise : new Promise(() => {}),
  )
  const ready = Promise.withResolvers<Session>()
  const loading = createLoading({
    events: createEmitter<PageEvents>(),
    frames: createFrames(1),
    session: () => ready.promise,
  })
  loading.follow(body, 'page')
  tell('Page.frameNavigated', { frame: { loaderId: 'error', unreachableUrl: 'https://away.example/' } })
  tell('Page.domContentEventFired', {})
  void loading.load('https://office.example/')
  reason.resolve({ result: { value: 'ERR_CONNECTION_REFUSED' } })
  await settle()
  ready.resolve(body)
  await settle()
  assert.deepEqual(sent, ['https://office.example/'])
})

test('a refused load isn’t begun anew because a frame went elsewhere meanwhile', async () => {
  const refused = Promise.withResolvers<object>()
  const { body, sent, tell } = createBody(() => refused.promise)
  const frames = createFrames(1)
  frames.begin('main')
  const loading = createLoading({ events: createEmitter<PageEvents>(), frames, session: async () => body })
  loading.follow(body, 'page')
  const loaded = loading.load('https://office.example/')
  await settle()
  tell('Page.frameRequestedNavigation', { frameId: 'app' })
  refused.resolve({ errorText: 'net::ERR_ABORTED' })
  await assert.rejects(loaded, /ERR_ABORTED/)
  assert.equal(sent.length, 1)
})
