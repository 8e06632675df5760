import assert from 'node:assert/strict'
import { test } from 'node:test'
import { settle } from '../../test/support/made-up-clock.ts'
import { createCookieRequests } from './cookie-requests.ts'

test('cookies change while no request is under way: the running ones end first, later ones wait', async () => {
  const did: string[] = []
  const answers: Record<string, PromiseWithResolvers<Response>> = {}
  const requests = createCookieRequests((url, { signal }) => {
    did.push(`ask ${url}`)
    signal?.addEventListener('abort', () => did.push(`end ${url}`))
    answers[url] = Promise.withResolvers()
    return answers[url].promise
  })
  const ask = (url: string) => requests.fetch(url, {}).then(() => did.push(`answer ${url}`))
  const change = (name: string) => async () => {
    did.push(`begin ${name}`)
    await settle()
    did.push(`done ${name}`)
    if (name === 'second') throw new Error('no disk')
  }

  void ask('a')
  await settle()
  const before = requests.untilChange()
  const first = requests.whileNone(change('first'))
  assert.deepEqual([before.aborted, requests.untilChange().aborted], [true, false])
  void ask('b')
  const second = requests.whileNone(change('second'))
  await settle()
  // Its cookies are being written: it can't be ended any more.
  answers.a?.resolve(new Response())
  await first
  await assert.rejects(second, /no disk/)
  await settle()
  answers.b?.resolve(new Response())
  await settle()
  const changes = ['begin first', 'done first', 'begin second', 'done second']
  assert.deepEqual(did, ['ask a', 'end a', 'answer a', ...changes, 'ask b', 'answer b'])
})
