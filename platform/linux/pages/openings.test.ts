import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { createEmitter } from '../../emitter.ts'
import type { Session } from '../engine/session.ts'
import { createOpenings } from './openings.ts'
import type { KeptPage } from './page.ts'

test('a link that the person presses opens also while an app beside it presses others without end', async () => {
  const asked: string[] = []
  const sessionOf = (name: string) => {
    const engine = createEmitter<Record<string, object>>()
    const send = (method: string) => {
      if (method === 'Page.createIsolatedWorld') asked.push(name)
      return new Promise(() => {})
    }
    const session = { on: engine.on, onEnd: (run: () => void) => engine.on('end', run), send } as unknown as Session
    return { session, tell: engine.emit }
  }
  const { follow, meetStray } = createOpenings({
    make: () => assert.fail(),
    welcome: () => assert.fail(),
    closeTarget: () => {},
    log: assert.fail,
  })
  const page = { page: { alive: () => true } } as KeptPage
  const frameOf = (frameId: string) => {
    const { session, tell } = sessionOf(frameId)
    follow(page, session)
    return (url: string) => tell('Page.frameRequestedNavigation', { url, frameId, disposition: 'newTab' })
  }
  const press = { person: frameOf('page'), app: frameOf('app') }

  press.person('https://news.example/')
  for (let n = 0; n < 9; n += 1) press.app(`https://app.example/${n}`)
  press.person('https://weather.example/')
  press.app('https://weather.example/')
  for (const url of ['https://weather.example/', 'https://news.example/']) {
    const opened = sessionOf('opened')
    void meetStray({ targetId: '' } as never, opened.session)
    opened.tell('Page.frameStartedNavigating', { url })
    await turn()
  }
  assert.deepEqual(asked.sort(), ['app', 'page', 'page'])
})
