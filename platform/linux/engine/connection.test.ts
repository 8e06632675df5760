import assert from 'node:assert/strict'
import { PassThrough } from 'node:stream'
import { test } from 'node:test'
import { connectEngine } from './connection.ts'

test('what is too long to be read fails for whoever waits for it, and what follows is heard', async () => {
  const output = new PassThrough()
  const { root } = connectEngine({ input: new PassThrough(), output, longest: 100, log: console.error })
  const answer = root.send('Browser.getVersion')
  const heard = new Promise((done) => root.on('Target.targetCreated', done))
  const long = Buffer.alloc(100, ' ')
  output.write('{"id":1,"result":')
  output.write(long)
  output.write('{}}\0{"method":"Runtime.bindingCalled","params":')
  output.write(long)
  output.write('{}}\0{"method":"Target.targetCreated","params":{}}\0')
  await assert.rejects(answer, /too long/)
  assert.deepEqual(await heard, {})
})

test('what a listener can’t make sense of is logged, also where that takes it a while', async () => {
  const output = new PassThrough()
  const logged = Promise.withResolvers<string>()
  const { root } = connectEngine({ input: new PassThrough(), output, log: logged.resolve })
  root.on('Target.targetCreated', async () => {
    await undefined
    throw new Error('no such address')
  })
  output.write('{"method":"Target.targetCreated","params":{}}\0')
  assert.match(await logged.promise, /Target.targetCreated: Error: no such address/)
})
