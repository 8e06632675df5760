import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createCookies } from './cookies.ts'
import type { LivePages } from './live-pages.ts'

test('a request that is made before the first page is there still has its cookies', async () => {
  const stored: object[] = []
  let giving: Promise<void> | undefined
  const { cookies } = createCookies({
    pages: {
      async send() {
        const answer = { cookies: [...stored] }
        // With the first page, the engine is given what was kept.
        if (!stored.length)
          giving = new Promise<void>((done) => setImmediate(done)).then(() => {
            stored.push({ name: 'session', value: 'mine', domain: 'a.test', path: '/', secure: true })
            giving = undefined
          })
        return answer
      },
    } as unknown as LivePages,
    kept: { awaited: () => giving, changed() {} },
    listening() {},
  })
  assert.deepEqual(
    (await cookies.list('https://a.test/')).map(({ name }) => name),
    ['session'],
  )
})
