import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'
import { createLivePages } from './live-pages.ts'

test('what is asked of a page that closes meanwhile, another one answers', async () => {
  const pages = createLivePages({ openPage: () => assert.fail('there is another page') })
  const page = (isClosing: boolean) => {
    let end = () => {}
    const session = {
      ended: () => isClosing,
      onEnd(run: () => void) {
        end = run
      },
      async send(method: string) {
        if (!isClosing) return method
        end()
        throw new Error('the page is gone')
      },
    }
    pages.add({} as EnginePage, session as unknown as Session)
  }
  page(true)
  page(false)
  assert.equal(await pages.send('Network.clearBrowserCookies'), 'Network.clearBrowserCookies')
})
