import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import type { CloudTarget, OwnerSession } from './owner-session.ts'
import { sparingCodes } from './spare-codes.ts'

test('a Cloud that lets nobody in costs one code in two minutes, and a network that is down none', async () => {
  const clock = createMadeUpClock()
  let codes = 0
  let fails: Error | undefined
  const target: CloudTarget = {
    origin: 'https://ana.example',
    async grant() {
      codes += 1
      if (fails) throw fails
      return { origin: 'https://ana.example', code: 'abc' }
    },
  }
  const open = sparingCodes(
    async ({ grant }) => {
      await grant().catch((cause) => {
        throw new Error('Not ready.', { cause })
      })
      throw new Error('Refused.')
    },
    { fetch: () => Promise.reject(new Error('No network.')), clock },
  )
  for (let asked = 0; asked < 3; asked += 1) await assert.rejects(open(target), { message: 'Refused.' })
  assert.equal(codes, 1)
  await clock.pass(120_000)

  fails = new Error('No network.')
  for (let asked = 0; asked < 3; asked += 1) await assert.rejects(open(target), { message: 'Not ready.' })
  assert.equal(codes, 4)
})

test('a Cloud that was starting again is signed in to as soon as it answers, with one more code', async () => {
  const clock = createMadeUpClock()
  let [codes, isUp, refuses] = [0, false, true]
  const target: CloudTarget = {
    origin: 'https://ana.example',
    async grant() {
      codes += 1
      return { origin: 'https://ana.example', code: 'abc' }
    },
  }
  const session = {} as OwnerSession
  const open = sparingCodes(
    async ({ grant }) => {
      await grant()
      if (refuses) throw Object.assign(new Error('Refused.'), { status: 502 })
      return session
    },
    { fetch: async () => Response.json(isUp ? { environmentId: crypto.randomUUID() } : {}), clock },
  )
  for (let asked = 0; asked < 3; asked += 1) await assert.rejects(open(target))
  assert.equal(codes, 1)
  isUp = true
  for (let asked = 0; asked < 3; asked += 1) await assert.rejects(open(target))
  assert.equal(codes, 2, 'it answers, and lets nobody in')

  await clock.pass(120_000)
  for (let asked = 0; asked < 3; asked += 1) await assert.rejects(open(target))
  assert.equal(codes, 3)
  refuses = false
  await clock.pass(120_000)
  assert.equal(await open(target), session)
})
