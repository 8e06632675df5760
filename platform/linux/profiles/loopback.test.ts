import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isLoopback } from './loopback.ts'

test('knows this computer in every spelling that an address can have', () => {
  const here = ['localhost', 'LOCALHOST.', 'a.b.localhost', '127.0.0.1', '127.9.9.9', '127.1', '0x7f.1', '2130706433']
  here.push('017700000001', '0', '0.0.0.0', '[::1]', '[0:0::1]', '[::]', '[::ffff:127.0.0.1]', '[::ffff:7f00:1]')
  for (const host of here) assert.equal(isLoopback(new URL(`http://${host}/`).hostname), true, host)

  const elsewhere = [
    'localhost.example.com',
    'notlocalhost',
    '128.0.0.1',
    '10.0.0.1',
    '[::2]',
    '[::ffff:10.0.0.1]',
    '127.0.0.1.example.com',
  ]
  for (const host of elsewhere) assert.equal(isLoopback(new URL(`http://${host}/`).hostname), false, host)
})
