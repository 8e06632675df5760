import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Hub } from '../../platform/hub.ts'
import { withToldErrors } from './full-disk.ts'
import { englishText } from './words/native-text.ts'

test('a page whose question fails on a full disk hears that in the person’s words, and any other reason as it is', async () => {
  const answers = new Map<string, (...asked: never[]) => unknown>()
  const answer: Hub['answer'] = (channel, run) => {
    answers.set(channel, run)
    return () => {}
  }
  const hub = withToldErrors({ answer } as Hub, englishText.t)
  const ask = async (error: object) => {
    hub.answer('save', () => {
      throw Object.assign(new Error('system’s words'), error)
    })
    await answers.get('save')?.()
  }
  for (const full of [{ code: 'ENOSPC' }, { errno: -122 }, { cause: { code: 'ENOSPC' } }])
    await assert.rejects(ask(full), /The disk is full[.]/)
  await assert.rejects(ask({ code: 'EACCES' }), { message: 'system’s words', code: 'EACCES' })
})
