import assert from 'node:assert/strict'
import { test } from 'node:test'
import { settle } from '../../../../test/support/made-up-clock.ts'
import { createEmitter } from '../../../emitter.ts'
import type { PageEvents } from '../../../pages.ts'
import type { FeatureHost } from '../feature.ts'
import { endingFrames } from './ending-frames.ts'

test('the app goes on when the person leaves a page that came back without apps for another place', async () => {
  const events = createEmitter<PageEvents>()
  const sent: string[] = []
  const session = {
    async send(method: string) {
      sent.push(method)
      if (method.includes('remove')) throw new Error('the page is gone')
      return { identifier: '1' }
    },
  }
  endingFrames({ events, page: { session: async () => session } } as unknown as FeatureHost)
  for (let ends = 0; ends < 2; ends += 1) events.emit('gone', { reason: 'crashed', exitCode: 1 })
  for (const url of ['https://office.example/', 'https://cloud.example/']) {
    events.emit('navigated', { url })
    await settle()
  }
  assert.deepEqual(sent, ['Page.addScriptToEvaluateOnNewDocument', 'Page.removeScriptToEvaluateOnNewDocument'])
})
