import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../engine/session.ts'
import type { Body } from './engine-page.ts'
import type { KeptPage } from './page.ts'
import { retire } from './retire.ts'

test('what the person has left is closed once, however often the next page says that it shows', async ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout'] })
  const left = { on() {}, ended: () => true } as unknown as Session
  const next = {
    target: 'next',
    session: {
      on(_: string, run: (event: object) => void) {
        for (let count = 0; count < 2; count += 1) run({ name: 'firstPaint', frameId: 'next' })
      },
    },
  } as unknown as Body
  const page = {
    url: () => 'https://a.example/',
    on: () => () => {},
    onBody(run: (body: Body) => void) {
      run(next)
      return () => {}
    },
  }
  let closed = 0
  retire({ page } as unknown as KeptPage, { session: { leave: () => left } } as unknown as Body, {
    engine: {} as Engine,
    close() {
      closed += 1
    },
  })
  mock.timers.tick(1_000)
  assert.equal(closed, 1)
})
